import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import { licence } from "../vite.config";

export default defineConfig({
  plugins: [react(), licence],
  build: {
    assetsDir: "studio-assets",
    modulePreload: { polyfill: false },
    rollupOptions: { input: "studio/_shell.html" }, // which answers for every page of a project
    target: "safari16",
  },
});
