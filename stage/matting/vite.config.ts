import { fileURLToPath } from "node:url";
import { defineConfig } from "vite";

const here = (path: string) => fileURLToPath(new URL(path, import.meta.url));

/**
 * The matting page is built by itself, into the stage's folder. The runtime's threads load its script again, so it
 * shares no chunk with a page and has no preload polyfill: with code that touches `document` they hang silently.
 */
export default defineConfig({
  root: here(".."),
  base: "./",
  build: {
    outDir: here("../../build/stage"),
    emptyOutDir: false,
    target: "chrome130",
    modulePreload: false,
    reportCompressedSize: false,
    rolldownOptions: { input: here("../matting.html") },
  },
});
