import { createReadStream, globSync, readFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Plugin } from "vite";

const folder = dirname(dirname(fileURLToPath(import.meta.resolve("pdfjs-dist"))));
/** Characters, fonts and decoders that only some documents need. */
const files = globSync("{cmaps,standard_fonts,wasm,iccs}/*", { cwd: folder }).filter(
  (name) => !/LICENSE|\.js$|^quickjs/.test(basename(name)),
);

/** Puts what PDF documents may ask for into the folder "pdf" beside the pages. */
export function pdfResources(): Plugin {
  return {
    name: "pdf-resources",
    configureServer({ middlewares }) {
      middlewares.use("/pdf", ({ url = "" }, response, next) => {
        const name = files.find((file) => url === `/${file}`);
        if (name) createReadStream(join(folder, name)).pipe(response);
        else next();
      });
    },
    generateBundle() {
      for (const name of files)
        this.emitFile({ type: "asset", fileName: `pdf/${name}`, source: readFileSync(join(folder, name)) });
    },
  };
}
