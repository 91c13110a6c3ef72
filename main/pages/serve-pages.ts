import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { join, sep } from "node:path";
import { Readable } from "node:stream";
import type { Serves } from "#platform/shell.ts";
import { pageFileHeaders } from "#shared/page-files.ts";

/**
 * What calls itself a film may be a list of addresses, which the browser would ask in the user's own network. All that our
 * pages play comes through the host.
 */
const MEDIA_RULES = "media-src 'self' blob: data:";

/**
 * Answers with the files of page bundles, and with nothing outside their folders. The first folder that has a file
 * gives it; the others are for pages that were open before.
 */
export function servePages(folders: () => readonly string[]): Serves {
  return async ({ url, method }) => {
    if (method !== "GET" && method !== "HEAD") return new Response(null, { status: 405 });
    for (const folder of folders()) {
      const { pathname, search } = new URL(url);
      const path = pathIn(folder, pathname);
      const found = path === undefined ? undefined : await stat(path).catch(() => undefined);
      if (!path || !found?.isFile()) continue;
      const { "content-security-policy": rules, ...kind } = pageFileHeaders(path, search);
      const headers = {
        ...kind,
        ...(rules && { "content-security-policy": `${rules}; ${MEDIA_RULES}` }),
        "content-length": String(found.size),
      };
      if (method === "HEAD") return new Response(null, { headers });
      return new Response(Readable.toWeb(createReadStream(path)) as ReadableStream<Uint8Array>, { headers });
    }
    return new Response(null, { status: 404 });
  };
}

function pathIn(folder: string, pathname: string): string | undefined {
  try {
    const path = join(folder, decodeURIComponent(pathname));
    return path.startsWith(folder + sep) && !path.includes("\0") ? path : undefined;
  } catch {
    return undefined;
  }
}
