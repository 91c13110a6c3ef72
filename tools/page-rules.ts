import { createHash } from "node:crypto";
import type { Plugin } from "vite";

const INLINE = /<script>([^]*?)<\/script>/g;
const hashOf = (text: string) => `'sha256-${createHash("sha256").update(text).digest("base64")}'`;

/**
 * Only files of the application run as scripts of its pages, and the few lines that stand in these themselves; whatever an
 * agent, a file or a device brings into a page stays text. Code that is compiled may only be WebAssembly.
 */
export function pageRules(): Plugin {
  return {
    name: "page-rules",
    // The development server writes scripts into the pages.
    apply: "build",
    transformIndexHtml: {
      order: "post",
      handler: (page) => {
        const own = [...page.matchAll(INLINE)].map(([, text = ""]) => hashOf(text));
        const rules = `script-src 'self' blob: 'wasm-unsafe-eval' ${[...new Set(own)].join(" ")}`;
        return page.replace("<head>", `<head><meta http-equiv="Content-Security-Policy" content="${rules}" />`);
      },
    },
  };
}
