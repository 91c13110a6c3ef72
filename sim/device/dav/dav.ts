import { mkdir, writeFile } from "node:fs/promises";
import { posix } from "node:path";
import { decodedPart } from "#shared/decoded-part.ts";
import { InTurn } from "#shared/in-turn.ts";
import { trimEnd } from "#shared/trim-end.ts";
import type { Incoming, Reply } from "../../http/serve.ts";
import { rename } from "../../rename.ts";
import { type Device, keptFor } from "../device.ts";
import type { FileEntry } from "../files/entry.ts";
import { copyEntry, listFolder, removeEntry, renameEntry } from "../files/folder.ts";
import { fileReply, pictureReply, tagOf, tagOfPicture } from "../files/media.ts";
import { bearerOf, grantOf } from "../tokens.ts";
import { shareOf } from "./share.ts";
import { multistatus } from "./multistatus.ts";

const ROOT = "/dav";
const USER = "/data/user";
/** Where the days are that computers keep on the device, apart from the user's own files. */
const TRACES = { shared: "/daily-trace", path: "/data/memory/daily-trace" };
const NOTE = /^x-morvane-trace-/;
const METHODS = "OPTIONS, PROPFIND, GET, HEAD, PUT, MKCOL, DELETE, MOVE, COPY";

export const isDavPath = (path: string): boolean => path === ROOT || path.startsWith(`${ROOT}/`);

/** Of two who change something the second one must see what the first one did. */
const changes = keptFor(() => new InTurn());

/** Answers a WebDAV client. Its files are those of the device, in the user's own space. */
export async function answerDav(device: Device, incoming: Incoming): Promise<Reply> {
  if (!isAllowed(device, incoming.headers.authorization))
    return { status: 401, headers: { "www-authenticate": 'Basic realm="Tolv", charset="UTF-8"' } };
  if (!shareOf(device).state.enabled) return { status: 403 };
  const path = await devicePath(device, incoming.path);
  if (path === undefined) return { status: 400 };
  const answer = () => answerAt(device, incoming, path);
  return /^(PUT|MKCOL|DELETE|MOVE|COPY)$/.test(incoming.method) ? changes(device).run("", answer) : answer();
}

function isAllowed(device: Device, header: string | undefined): boolean {
  if (grantOf(device, bearerOf(header))) return true;
  const [, basic] = /^Basic ([\w+/=-]+)$/i.exec(header ?? "") ?? [];
  const [, password] = /^[^:]*:(.*)$/s.exec(Buffer.from(basic ?? "", "base64").toString("utf8")) ?? [];
  return password !== undefined && shareOf(device).opensWith(password);
}

async function devicePath({ files }: Device, shared: string): Promise<string | undefined> {
  const parts = shared.slice(ROOT.length).split("/").filter(Boolean).map(decodedPart);
  if (parts.some((part) => !part || part === "." || part === ".." || /[/\\\0]/.test(part))) return undefined;
  const below = `/${parts.join("/")}`;
  if (below === TRACES.shared || below.startsWith(`${TRACES.shared}/`)) {
    await mkdir(files.realPath(TRACES.path) ?? "", { recursive: true });
    return TRACES.path + below.slice(TRACES.shared.length);
  }
  // A device whose files are laid out otherwise shares them all.
  return posix.join((await files.entry(USER))?.is_dir ? USER : "/", below).replace(/(?<=.)\/$/, "");
}

async function answerAt(device: Device, incoming: Incoming, path: string): Promise<Reply> {
  const { files } = device;
  const { method, headers } = incoming;
  const found = path === "/" ? await rootEntry(device) : await files.entry(path);
  const tag = found && !found.is_dir ? await tagAt(device, found) : undefined;
  if (method === "OPTIONS") return { status: 204, headers: { allow: METHODS, dav: "1" } };
  if (!isMet(headers["if-match"], tag, true) || !isMet(headers["if-none-match"], tag, false))
    return { status: /^(GET|HEAD)$/.test(method) ? 304 : 412, headers: notesOf(device, path, tag) };

  switch (method) {
    case "GET":
    case "HEAD":
      if (!found) return { status: 404 };
      return found.is_dir ? { status: 405, headers: { allow: METHODS } } : read(device, incoming, found, tag);
    case "PROPFIND":
      return found ? list(device, incoming, found) : { status: 404 };
    case "PUT":
      if (found?.is_dir) return { status: 405 };
      return write(device, incoming, path, found !== undefined);
    case "MKCOL":
      if (found) return { status: 405 };
      if (!(await isFolder(device, posix.dirname(path)))) return { status: 409 };
      await mkdir(files.realPath(path) ?? "");
      return { status: 201 };
    case "DELETE":
      return { status: (await removeEntry(files, path)) ? 204 : 404 };
    case "MOVE":
    case "COPY":
      return found ? relocate(device, incoming, path) : { status: 404 };
    default:
      return { status: 405, headers: { allow: METHODS } };
  }
}

const isFolder = async (device: Device, path: string) => path === "/" || (await device.files.entry(path))?.is_dir;

const rootEntry = async ({ files }: Device): Promise<FileEntry | undefined> =>
  files.root === undefined
    ? undefined
    : { filename: "", path: "/", is_dir: true, size: 0, file_type: 0, created_at: 0, updated_at: 0, mtime: 0 };

/** "If-Match" asks that one of these is there, "If-None-Match" that none is. Both take "*" for any. */
function isMet(condition: string | undefined, tag: string | undefined, isWanted: boolean): boolean {
  if (condition === undefined) return true;
  const names = condition.split(",").map((one) => one.trim().replace(/^W\//, ""));
  const isThere = tag !== undefined && (names.includes("*") || names.includes(tag));
  return isThere === isWanted;
}

async function tagAt({ files }: Device, { path }: FileEntry): Promise<string | undefined> {
  const picture = await files.picture(path);
  return picture ? tagOfPicture(picture) : tagOf(files.realPath(path));
}

/** What its writer wanted to find again, unless the file was changed since. */
function notesOf(device: Device, path: string, tag: string | undefined): Record<string, string> {
  const note = shareOf(device).state.notes[path];
  return { ...(tag && { etag: tag }), ...(note && note.tag === tag && note.headers) };
}

async function read(device: Device, incoming: Incoming, { path }: FileEntry, tag: string | undefined): Promise<Reply> {
  const picture = await device.files.picture(path);
  const reply = picture
    ? pictureReply(picture, incoming)
    : await fileReply(device.files.realPath(path) ?? "", incoming);
  return reply ? { ...reply, headers: { ...reply.headers, ...notesOf(device, path, tag) } } : { status: 404 };
}

async function write(device: Device, { headers, body }: Incoming, path: string, isThere: boolean): Promise<Reply> {
  const { files } = device;
  const real = files.realPath(path);
  if (real === undefined) return { status: 403 };
  if (!(await isFolder(device, posix.dirname(path)))) return { status: 409 };
  // Nobody ever reads half a file.
  await writeFile(`${real}.part`, body);
  await rename(`${real}.part`, real);
  await files.update(path);
  const tag = (await tagOf(real)) ?? "";
  const notes = Object.entries(headers).flatMap(([name, value]) =>
    NOTE.test(name) && typeof value === "string" ? [[name, value] as const] : [],
  );
  const share = shareOf(device);
  if (notes.length || share.state.notes[path]) {
    share.state.notes[path] = { tag, headers: Object.fromEntries(notes) };
    share.save();
  }
  return { status: isThere ? 204 : 201, headers: notesOf(device, path, tag) };
}

async function relocate(device: Device, { method, headers }: Incoming, path: string): Promise<Reply> {
  const { files } = device;
  const target = URL.parse(String(headers["destination"] ?? ""), "http://device")?.pathname ?? "";
  const to = isDavPath(target) ? await devicePath(device, target) : undefined;
  if (to === undefined) return { status: 502 };
  if (to === path || `${to}/`.startsWith(`${path}/`) || `${path}/`.startsWith(`${to}/`)) return { status: 403 };
  if (!(await isFolder(device, posix.dirname(to)))) return { status: 409 };
  const isTaken = (await files.entry(to)) !== undefined;
  if (isTaken && headers["overwrite"] === "F") return { status: 412 };
  if (isTaken) await removeEntry(files, to);
  const isDone = await (method === "MOVE" ? renameEntry : copyEntry)(files, path, to);
  if (!isDone) return { status: 409 };
  const share = shareOf(device);
  const note = share.state.notes[path];
  if (note) {
    share.state.notes[to] = note;
    if (method === "MOVE") delete share.state.notes[path];
    share.save();
  }
  return { status: isTaken ? 204 : 201 };
}

async function list(device: Device, { path: shared, headers }: Incoming, found: FileEntry): Promise<Reply> {
  const depth = headers["depth"] ?? "infinity";
  if (depth === "infinity" && found.is_dir)
    return { status: 403, bytes: '<?xml version="1.0"?><error xmlns="DAV:"><propfind-finite-depth/></error>' };
  const below = depth === "1" && found.is_dir ? ((await listFolder(device.files, found.path)) ?? []) : [];
  const rows = await Promise.all(
    [found, ...below].map(async (entry) => ({ entry, tag: entry.is_dir ? undefined : await tagAt(device, entry) })),
  );
  return {
    status: 207,
    headers: { "content-type": "application/xml; charset=utf-8" },
    bytes: multistatus(trimEnd(shared, "/"), rows),
  };
}
