import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

export default defineConfig({
  plugins: [react()],
  build: {
    assetsDir: "manage-assets", // the one folder that is served without a session
    modulePreload: false, // one script
    target: "safari16",
  },
});
