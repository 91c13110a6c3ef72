import { execFile } from "node:child_process";
import { createReadStream, existsSync, globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import type { Plugin } from "vite";

const script = fileURLToPath(new URL("make.ts", import.meta.url));
const folder = fileURLToPath(new URL("../../out/office-art/files", import.meta.url));

/** Draws the office's furniture, people and pictures before the pages are built, and puts them beside them. */
export function officeArt(): Plugin {
  // In a process of its own: whoever only reads this configuration needn't load all recipes.
  const make = () => {
    const made = promisify(execFile)(process.execPath, [script]);
    // Whoever waits for it hears why.
    made.child.stderr?.pipe(process.stderr, { end: false });
    return made;
  };
  return {
    name: "office-art",
    configureServer({ middlewares, config }) {
      const made = make();
      made.catch((error: Error) => config.logger.error(error.message));
      middlewares.use(({ url = "" }, response, next) => {
        const path = new URL(url, "http://page").pathname;
        if (!/^\/(models|textures|images)\/agent-office\/|^\/office-assets\.json$/.test(path)) return next();
        const file = join(folder, path);
        const answer = () => {
          if (!existsSync(file)) return next();
          if (path.endsWith("svg")) response.setHeader("content-type", "image/svg+xml");
          createReadStream(file).pipe(response);
        };
        made.then(answer, answer);
      });
    },
    async generateBundle() {
      await make();
      for (const fileName of globSync("**/*.*", { cwd: folder }))
        this.emitFile({ type: "asset", fileName: fileName.replaceAll("\\", "/"), source: readFileSync(join(folder, fileName)) });
    },
  };
}
