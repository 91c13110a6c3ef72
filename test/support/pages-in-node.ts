import { registerHooks } from "node:module";

/** Lets modules of the pages run without a browser and its bundler, which also takes single names out of a JSON file. */
registerHooks({
  resolve: (specifier, context, next) => {
    const found = next(specifier, context);
    return specifier.endsWith("/package.json") ? { ...found, importAttributes: {}, format: "module" } : found;
  },
  load: (url, context, next) =>
    url.endsWith("/package.json")
      ? { format: "module", shortCircuit: true, source: 'export const version = "0.0.0";' }
      : next(url, context),
});

/** What pages keep on this computer lasts as long as the process. */
class Kept extends Map<string, string> {
  getItem = (key: string) => this.get(key) ?? null;
  setItem = (key: string, text: string) => void this.set(key, text);
  removeItem = (key: string) => void this.delete(key);
}
globalThis.localStorage ??= new Kept() as unknown as Storage;
globalThis.sessionStorage ??= new Kept() as unknown as Storage;
