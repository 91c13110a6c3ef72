import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import { firstLoad } from "./tools/first-load.ts";

export default defineConfig({
  root: "src",
  base: "./",
  publicDir: "public",
  plugins: [
    react(),
    tailwindcss(),
    firstLoad({
      most: 326_000,
      screens: /\/src\/components\/workspace\//,
      never: /\/node_modules\/(@babylonjs|@recast-navigation|react-pdf|pdfjs-dist|@e965\/xlsx|katex|leaflet)/,
    }),
  ],
  build: { outDir: "../out/pages", emptyOutDir: false, target: "chrome120", chunkSizeWarningLimit: 1500 },
});
