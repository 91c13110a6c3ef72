import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import type { Plugin } from "vite";

const listOfAll = fileURLToPath(import.meta.resolve("lucide-react/dist/esm/lucide-react.mjs"));
const exported = /export \{([^}]*)\} from '\.\/([^']+)\.mjs'/g;
const imported = /import \{([^}]*)\} from "lucide-react";/g;

/** Imports each icon from its own file. By way of the package's list, each screen would load the icons of all. */
export function singleIcons(): Plugin {
  const files = new Map<string, string>();
  for (const [, names = "", file = ""] of readFileSync(listOfAll, "utf8").matchAll(exported))
    for (const [, name = ""] of names.matchAll(/default as (\w+)/g)) files.set(name, file);

  const importOf = (name: string) => {
    const [original = "", own = original] = name.split(" as ");
    const file = files.get(original);
    return file
      ? `import ${own} from "lucide-react/dist/esm/${file}.mjs";`
      : `import { ${name} } from "lucide-react/dist/esm/context.mjs";`;
  };
  return {
    name: "single-icons",
    // The development server prepares packages whole.
    apply: "build",
    enforce: "pre",
    transform: {
      filter: { id: /\/src\/.*\.tsx?$/, code: "lucide-react" },
      handler: (code) => {
        const names = (all: string) => all.split(",").map((name) => name.trim());
        const isValue = (name: string) => name !== "" && !name.startsWith("type ");
        // All that follows stays on its line, so the code needs no map of its own.
        const single = (found: string, all: string) =>
          names(all).filter(isValue).map(importOf).join(" ") + found.replaceAll(/[^\n]/g, "");
        return { code: code.replace(imported, single), map: null };
      },
    },
  };
}
