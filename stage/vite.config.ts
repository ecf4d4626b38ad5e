import { fileURLToPath } from "node:url";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

/** The stage is a site of its own: components run here, away from the app's pages. */
export default defineConfig({
  root: import.meta.dirname,
  base: "./",
  plugins: [react()],
  build: {
    outDir: fileURLToPath(new URL("../build/stage", import.meta.url)),
    emptyOutDir: true,
    target: "chrome130",
    // The engine's errors, which users and models read, name what its code names.
    minify: false,
  },
});
