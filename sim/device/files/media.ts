import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { extname } from "node:path";
import type { Incoming, Reply } from "../../http/serve.ts";
import { streamed } from "../streamed.ts";
import { drawnLines, isDrawnLog } from "./drawn-log.ts";

/** Never "application/json": that is how clients tell a refusal from a file. */
const TYPES: Record<string, string> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".svg": "image/svg+xml",
  ".mp4": "video/mp4",
  ".webm": "video/webm",
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".ogg": "audio/ogg",
  ".m3u8": "application/vnd.apple.mpegurl",
  ".pdf": "application/pdf",
  ".html": "text/html; charset=utf-8",
  ".txt": "text/plain; charset=utf-8",
  ".md": "text/plain; charset=utf-8",
  ".json": "text/plain; charset=utf-8",
  ".csv": "text/csv; charset=utf-8",
};

/** A file or the asked range of it; undefined when there is none. */
export async function fileReply(
  real: string,
  { method, headers }: Pick<Incoming, "method" | "headers">,
): Promise<Reply | undefined> {
  const found = await stat(real).catch(() => undefined);
  if (!found?.isFile()) return undefined;
  const { size, mtimeMs, mtime } = found;
  const etag = `"${size.toString(16)}-${Math.floor(mtimeMs * 1000).toString(16)}"`;
  const modified = mtime.toUTCString();
  const common = {
    "content-type": TYPES[extname(real).toLowerCase()] ?? "application/octet-stream",
    "accept-ranges": "bytes",
    etag,
    "last-modified": modified,
  };
  const condition = headers["if-range"];
  const unchanged = condition === undefined || condition === etag || condition === modified;
  const range = unchanged ? rangeOf(headers.range, size) : undefined;
  if (range === "outside") return { status: 416, headers: { ...common, "content-range": `bytes */${size}` } };

  const { start, end } = range ?? { start: 0, end: size - 1 };
  const length = { "content-length": String(end - start + 1) };
  const head = range
    ? { ...common, ...length, "content-range": `bytes ${start}-${end}/${size}` }
    : { ...common, ...length };
  const status = range ? 206 : 200;
  if (method === "HEAD" || size === 0) return { status, headers: head };
  return streamed(status, head, () =>
    isDrawnLog(real, found) ? drawnLines(start, end) : createReadStream(real, { start, end }),
  );
}

type Range = { start: number; end: number };

/** The one range that was asked for; several or none give the whole file. */
function rangeOf(header: string | undefined, size: number): Range | "outside" | undefined {
  const [, first = "", last = ""] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? "") ?? [];
  if (first === "" && last === "") return undefined;
  const start = first === "" ? Math.max(size - Number(last), 0) : Number(first);
  const end = first === "" || last === "" ? size - 1 : Math.min(Number(last), size - 1);
  if (first !== "" && last !== "" && Number(last) < start) return undefined;
  return start >= size || (first === "" && Number(last) === 0) ? "outside" : { start, end };
}
