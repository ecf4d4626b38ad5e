import { fileURLToPath } from "node:url";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

/** The pages of the app's windows. What only developers open, such as the kit's gallery, isn't among them. */
export default defineConfig({
  root: import.meta.dirname,
  base: "./",
  plugins: [react(), tailwindcss()],
  build: {
    outDir: fileURLToPath(new URL("../build/pages", import.meta.url)),
    emptyOutDir: true,
    target: "chrome130",
    // The formatter of components is that large; it is loaded when somebody asks for it.
    chunkSizeWarningLimit: 2500,
  },
});
