import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

export default defineConfig({
  plugins: [react()],
  build: {
    assetsDir: "studio-assets",
    modulePreload: { polyfill: false },
    rollupOptions: { input: "studio/_shell.html" }, // which answers for every page of a project
    target: "safari16",
  },
});
