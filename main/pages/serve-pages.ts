import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { join, sep } from "node:path";
import { Readable } from "node:stream";
import type { Serves } from "#platform/shell.ts";
import { pageFileHeaders } from "#shared/page-files.ts";

/**
 * Answers with the files of page bundles, and with nothing outside their folders. The first folder that has a file
 * gives it; the others are for pages that were open before.
 */
export function servePages(folders: () => readonly string[]): Serves {
  return async ({ url, method }) => {
    if (method !== "GET" && method !== "HEAD") return new Response(null, { status: 405 });
    for (const folder of folders()) {
      const path = pathIn(folder, new URL(url).pathname);
      const found = path === undefined ? undefined : await stat(path).catch(() => undefined);
      if (!path || !found?.isFile()) continue;
      const headers = { ...pageFileHeaders(path), "content-length": String(found.size) };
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
