import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { build, preview, type Rolldown } from "vite";
import type { Scope } from "#shared/scope.ts";
import { root } from "#tools/build.ts";

const shared = { configFile: false, root: join(root, "src"), logLevel: "warn" } as const;

/**
 * Builds a page around each script into the folder, as the application's own pages are built. A script may stand
 * anywhere; it draws into the element "root".
 */
export async function buildComponentPages(scripts: string[], folder: string): Promise<void> {
  // A test run says "test" here, and would get the slow development form of the libraries.
  const mode = process.env["NODE_ENV"];
  process.env["NODE_ENV"] = "production";
  const { output } = (await build({
    ...shared,
    base: "./",
    publicDir: false,
    plugins: [react(), tailwindcss()],
    define: { "import.meta.env.BUILD": JSON.stringify({ version: "0", revision: "" }) },
    build: {
      outDir: folder,
      emptyOutDir: true,
      target: "chrome120",
      chunkSizeWarningLimit: 5000,
      minify: false,
      cssCodeSplit: false,
      reportCompressedSize: false,
      rolldownOptions: { input: Object.fromEntries(scripts.map((script, at) => [`page-${at}`, script])) },
    },
  }).finally(() => {
    if (mode === undefined) delete process.env["NODE_ENV"];
    else process.env["NODE_ENV"] = mode;
  })) as Rolldown.RolldownOutput;
  const styles = output
    .filter(({ fileName }) => fileName.endsWith(".css"))
    .map(({ fileName }) => `<link rel="stylesheet" href="${fileName}">`);
  const head = `<!doctype html><html lang="en"><meta charset="utf-8">${styles.join("")}<div id="root"></div>`;
  for (const file of output)
    if (file.type === "chunk" && file.isEntry) {
      const html = `${head}<script type="module" src="${file.fileName}"></script></html>`;
      await writeFile(join(folder, `${file.name}.html`), html);
    }
}

/** Answers where the pages of a folder are served, in the order of their scripts. */
export async function serveComponentPages(folder: string, scope: Scope): Promise<(at: number) => string> {
  const server = await preview({ ...shared, build: { outDir: folder }, preview: { host: "127.0.0.1", port: 0 } });
  scope.add(() => void server.close());
  return (at) => `${server.resolvedUrls?.local[0]}page-${at}.html`;
}

/** Builds and serves the page of one script. */
export async function serveComponentPage(script: string, scope: Scope): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), "component-page-"));
  scope.add(() => void rm(folder, { recursive: true, force: true }));
  await buildComponentPages([script], folder);
  return (await serveComponentPages(folder, scope))(0);
}
