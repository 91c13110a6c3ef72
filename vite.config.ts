import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

export default defineConfig({
  root: "src",
  base: "./",
  publicDir: "public",
  plugins: [react(), tailwindcss()],
  build: { outDir: "../out/pages", emptyOutDir: false, target: "chrome120", chunkSizeWarningLimit: 1500 },
});
