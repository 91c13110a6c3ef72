import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { build, preview, type Rolldown } from "vite";
import type { Scope } from "#shared/scope.ts";
import { root } from "#tools/build.ts";

/**
 * Builds a page around one script, as the application's own pages are built, and answers where it is served. The
 * script may stand anywhere; it draws into the element "root".
 */
export async function serveComponentPage(script: string, scope: Scope): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), "component-page-"));
  scope.add(() => void rm(folder, { recursive: true, force: true }));
  const shared = { configFile: false, root: join(root, "src"), logLevel: "warn" } as const;
  const built = (await build({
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
      reportCompressedSize: false,
      rolldownOptions: { input: script },
    },
  })) as Rolldown.RolldownOutput;
  const files = built.output.map(({ fileName }) => fileName);
  const entry = built.output.find((file) => file.type === "chunk" && file.isEntry)?.fileName;
  const styles = files.filter((name) => name.endsWith(".css")).map((name) => `<link rel="stylesheet" href="${name}">`);
  const html = `<!doctype html><html lang="en"><meta charset="utf-8">${styles.join("")}<div id="root"></div>`;
  await writeFile(join(folder, "index.html"), `${html}<script type="module" src="${entry}"></script></html>`);

  const server = await preview({ ...shared, build: { outDir: folder }, preview: { host: "127.0.0.1", port: 0 } });
  scope.add(() => void server.close());
  return server.resolvedUrls?.local[0] ?? "";
}
