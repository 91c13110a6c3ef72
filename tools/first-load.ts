import { gzipSync } from "node:zlib";
import type { Plugin, Rolldown } from "vite";

type Limits = {
  /** Gzip bytes of script. */
  most: number;
  /** Modules that are loaded on demand and yet belong to the first screen. */
  screens: RegExp;
  /** What the first screen does without. */
  never: readonly RegExp[];
};

/** The chunks that the page has loaded once its first screen is usable. */
function firstChunks(bundle: Rolldown.OutputBundle, screens: RegExp): Rolldown.OutputChunk[] {
  const chunks = Object.values(bundle).filter((file) => file.type === "chunk");
  // Other pages, such as a preview's, are entries of their own.
  const isFirst = (id: string) => id.endsWith("/index.html") || screens.test(id);
  const waiting = chunks.filter(({ facadeModuleId }) => isFirst(facadeModuleId ?? ""));
  const found = new Set(waiting);
  for (const chunk of found) {
    for (const name of chunk.imports) {
      const imported = bundle[name];
      if (imported?.type === "chunk") found.add(imported);
    }
  }
  return [...found];
}

/** Fails the build when the first screen grows too heavy or loads what belongs to a later one. */
export function firstLoad({ most, screens, never }: Limits): Plugin {
  return {
    name: "first-load",
    apply: "build",
    generateBundle(_options, bundle) {
      const chunks = firstChunks(bundle, screens);
      const strays = chunks.flatMap(({ moduleIds }) => moduleIds).filter((id) => never.some((one) => one.test(id)));
      if (strays[0]) {
        const wayIn: string[] = [strays[0]];
        for (let id = this.getModuleInfo(strays[0])?.importers[0]; id && !wayIn.includes(id);) {
          wayIn.push(id);
          id = this.getModuleInfo(id)?.importers[0];
        }
        this.error(`The first screen must not load this; import it on demand:\n${wayIn.join("\n  imported by ")}`);
      }
    },
    // Only now each chunk names the files that it may load later, which weighs some KB.
    writeBundle(_options, bundle) {
      const chunks = firstChunks(bundle, screens);
      const size = chunks.reduce((sum, { code }) => sum + gzipSync(code).length, 0);
      if (size > most) {
        const sizes = chunks.map(({ fileName, code }) => `${fileName} ${gzipSync(code).length}`);
        this.error(`The first screen loads ${size} bytes of script, at most ${most} are good:\n${sizes.join("\n")}`);
      }
    },
  };
}
