import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { build, preview, type Rolldown } from "vite";
import type { Scope } from "#shared/scope.ts";
import { root } from "#tools/build.ts";

/**
 * Builds a page around each script, as the application's own pages are built, and answers where they are served. A
 * script may stand anywhere; it draws into the element "root".
 */
export async function serveComponentPages(scripts: string[], scope: Scope): Promise<string[]> {
  const folder = await mkdtemp(join(tmpdir(), "component-page-"));
  scope.add(() => void rm(folder, { recursive: true, force: true }));
  const shared = { configFile: false, root: join(root, "src"), logLevel: "warn" } as const;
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

  const server = await preview({ ...shared, build: { outDir: folder }, preview: { host: "127.0.0.1", port: 0 } });
  scope.add(() => void server.close());
  return scripts.map((_, at) => `${server.resolvedUrls?.local[0]}page-${at}.html`);
}

/** The same for one script. */
export const serveComponentPage = async (script: string, scope: Scope): Promise<string> =>
  (await serveComponentPages([script], scope))[0] ?? "";
