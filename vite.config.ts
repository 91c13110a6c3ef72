import { spawnSync } from "node:child_process";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import about from "./package.json" with { type: "json" };
import { localProxyTargets } from "./src/utils/http/local-http/development-targets.ts";
import { firstLoad } from "./tools/first-load.ts";

const revision = spawnSync("git", ["rev-parse", "HEAD"], { encoding: "utf8" }).stdout?.trim() || "unknown";

const toDevices = [...localProxyTargets(process.env)].map(([target, prefix]) => [
  `^${prefix}/`,
  { target, ws: true, changeOrigin: true, rewrite: (path: string) => path.slice(prefix.length) },
]);

export default defineConfig({
  root: "src",
  base: "./",
  publicDir: "public",
  define: { "import.meta.env.BUILD": JSON.stringify({ version: about.version, revision }) },
  plugins: [
    react(),
    tailwindcss(),
    firstLoad({
      // A tenth of it are texts: both main languages are there from the start, for every feature.
      most: 326_000,
      screens:
        /\/src\/components\/workspace\/(layout\/workspace-shell|chat\/(index|panel\/chat-panel|surface\/conversation-surface))\./,
      never: /\/node_modules\/(@babylonjs|@recast-navigation|react-pdf|pdfjs-dist|@e965\/xlsx|katex|leaflet)/,
    }),
  ],
  server: { proxy: Object.fromEntries(toDevices) },
  build: { outDir: "../out/pages", emptyOutDir: false, target: "chrome120", chunkSizeWarningLimit: 1500 },
});
