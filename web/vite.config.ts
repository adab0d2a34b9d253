import react from "@vitejs/plugin-react";
import { readFileSync } from "node:fs";
import { defineConfig, type Plugin } from "vite";

// The typeface may only be passed on with its licence.
export const licence: Plugin = {
  name: "licence",
  generateBundle() {
    const text = new URL("node_modules/@fontsource-variable/inter/LICENSE", import.meta.url);
    this.emitFile({ type: "asset", name: "licence-of-inter.txt", source: readFileSync(text) });
  },
};

export default defineConfig({
  plugins: [react(), licence],
  build: {
    assetsDir: "manage-assets", // the one folder that is served without a session
    modulePreload: false, // one script
    target: "safari16",
  },
});
