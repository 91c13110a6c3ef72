import { readFileSync } from "node:fs";
import { registerHooks } from "node:module";

const manifest = new URL("../../package.json", import.meta.url);

/**
 * Lets modules of the pages run without a browser and its bundler, which also takes single names out of a JSON file: ours
 * gives both its version and itself.
 */
registerHooks({
  resolve: (specifier, context, next) => {
    const found = next(specifier, context);
    return found.url === manifest.href ? { ...found, importAttributes: {}, format: "module" } : found;
  },
  load: (url, context, next) => {
    if (url !== manifest.href) return next(url, context);
    const source = `const manifest = ${readFileSync(manifest, "utf8")};
export const { version } = manifest;
export default manifest;`;
    return { format: "module", shortCircuit: true, source };
  },
});

/** What pages keep on this computer lasts as long as the process. */
class Kept extends Map<string, string> {
  getItem = (key: string) => this.get(key) ?? null;
  setItem = (key: string, text: string) => void this.set(key, text);
  removeItem = (key: string) => void this.delete(key);
}
globalThis.localStorage ??= new Kept() as unknown as Storage;
globalThis.sessionStorage ??= new Kept() as unknown as Storage;
