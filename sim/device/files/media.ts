import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { extname } from "node:path";
import { Readable } from "node:stream";
import type { Incoming, Reply } from "../../http/serve.ts";
import { streamed } from "../streamed.ts";
import { draw, measuresOf } from "./drawn/draw.ts";
import type { Picture } from "./drawn/plan.ts";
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

type Source = {
  type: string;
  size: number;
  mtimeMs: number;
  read: (range: { start: number; end: number }) => Readable;
};
type Asked = Pick<Incoming, "method" | "headers">;

export const typeOf = (name: string): string => TYPES[extname(name).toLowerCase()] ?? "application/octet-stream";

const tagFor = ({ size, mtimeMs }: Pick<Source, "size" | "mtimeMs">) =>
  `"${size.toString(16)}-${Math.floor(mtimeMs * 1000).toString(16)}"`;

/** Tells one version of a file from the next. */
export async function tagOf(real = ""): Promise<string | undefined> {
  const found = await stat(real).catch(() => undefined);
  return found?.isFile() ? tagFor(found) : undefined;
}

/** A file or the asked range of it; undefined when there is none. */
export async function fileReply(real: string, asked: Asked): Promise<Reply | undefined> {
  const found = await stat(real).catch(() => undefined);
  if (!found?.isFile()) return undefined;
  const type = typeOf(real);
  const { size, mtimeMs } = found;
  const read = (range: Range) =>
    isDrawnLog(real, found) ? drawnLines(range.start, range.end) : createReadStream(real, range);
  return sourceReply({ type, size, mtimeMs, read }, asked);
}

export const tagOfPicture = (picture: Picture): string =>
  tagFor({ size: measuresOf(picture).size, mtimeMs: picture.changedAt * 1000 });

/** A picture that has no file, as if it had one. */
export function pictureReply(picture: Picture, asked: Asked): Reply {
  const { type, bytes } = draw(picture);
  const read = ({ start, end }: Range) => Readable.from([bytes.subarray(start, end + 1)]);
  return sourceReply({ type, size: bytes.length, mtimeMs: picture.changedAt * 1000, read }, asked);
}

function sourceReply({ type, size, mtimeMs, read }: Source, { method, headers }: Asked): Reply {
  const etag = tagFor({ size, mtimeMs });
  const modified = new Date(mtimeMs).toUTCString();
  const common = { "content-type": type, "accept-ranges": "bytes", etag, "last-modified": modified };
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
  return streamed(status, head, () => read({ start, end }));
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
