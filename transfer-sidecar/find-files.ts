import type { Dirent } from "node:fs";
import { lstat, mkdir, opendir, stat } from "node:fs/promises";
import { join, posix } from "node:path";
import { SAME_NAME_MODES } from "#shared/device-files.ts";
import { count, filledText, finite, flag, openRecord, or, text, wholeListOrNull } from "#shared/readers.ts";
import { flawOfRel } from "#shared/transfer/upload-name.ts";
import { call, type Session } from "./device-line.ts";
import { Fault, LineLost, overCuts, sourceFault, targetFault } from "./faults.ts";
import { type FolderBook, isThere } from "./local-folders.ts";
import { freeNames, localSegments, nameOfPlace, nameOnDevice } from "./local-names.ts";
import { sizeOf } from "./quick-disk.ts";
import type { EmptyFolder, NewFile, Source, Task } from "./store.ts";

/** Empty folders are made when all files have come. */
export type Found = NewFile | { empty: EmptyFolder } | { link: string };
type Line = {
  session: Session;
  signal: AbortSignal;
  /** A source has another name now, which a later go has to know. */
  onNamed: () => void;
  folders: FolderBook;
};

const PAGE = 500;
/** An entry that can't be read would be missing here, and nobody would hear of it. */
const page = openRecord({
  total: or(finite, 0),
  content: wholeListOrNull(
    openRecord({ filename: text(8192), path: filledText(32_768), is_dir: or(flag, false), size: or(count, 0) }),
  ),
});
const detail = openRecord({ is_dir: flag, size: or(count, 0) });

/** A call whose repetition does no harm. */
const asking = ({ session, signal }: Pick<Line, "session" | "signal">, path: string, body: unknown) =>
  overCuts(() => call(session, path, body, signal), {
    progress: () => 0,
    signal,
    renew: async () => void (session.origin = (await session.nextOrigin?.()) ?? session.origin),
  });

/** Turns what the user has chosen into files, the first of them at once. */
export const findFiles = (task: Task, line: Line): AsyncGenerator<Found> =>
  task.kind === "upload" ? findHere(task, line) : findThere(task, line);

async function* findHere(task: Task, line: Line): AsyncGenerator<Found> {
  // Whoever has chosen them was asked about names in this form.
  for (const { path, name = nameOfPlace(path).normalize("NFC") } of task.sources) {
    // What was chosen itself may be a link; those inside folders could lead anywhere.
    const found = await stat(path).catch(faultOf);
    if (found instanceof Fault) yield unread(path, name, found);
    else if (found.isDirectory()) yield* findBelow(path, name, line);
    else if (flawOfRel(name)) yield { source: path, rel: name, size: 0, error: "62022" };
    else if (found.isFile()) yield { source: path, rel: name, size: found.size };
    else yield { source: path, rel: name, size: 0, error: "SOURCE_UNREADABLE" };
  }
}

/**
 * Windows lists links to folders as folders. "Documents" has three of them on each computer there, which nobody may open.
 */
async function isFolder(entry: Dirent, path: string): Promise<boolean> {
  if (!entry.isDirectory() || process.platform !== "win32") return entry.isDirectory();
  const found = await lstat(path).catch(() => undefined);
  return found?.isDirectory() ?? true;
}

async function* findBelow(folder: string, rel: string, line: Line): AsyncGenerator<Found> {
  let isEmpty = true;
  const folders: string[] = [];
  const named = (name: string) => `${rel}/${nameOnDevice(name)}`;
  try {
    for await (const entry of await opendir(folder, { bufferSize: 256 })) {
      line.signal.throwIfAborted();
      isEmpty = false;
      const source = join(folder, entry.name);
      const name = named(entry.name);
      if (await isFolder(entry, source)) folders.push(entry.name);
      else if (entry.isSymbolicLink() || entry.isDirectory()) yield { link: name };
      // Pipes and sockets hold nothing that could be sent.
      else if (!entry.isFile()) continue;
      else if (flawOfRel(name)) yield { source, rel: name, size: 0, error: "62022" };
      else yield { source, rel: name, size: await sizeOf(source).catch(() => 0) };
    }
  } catch (error) {
    line.signal.throwIfAborted();
    isEmpty = false;
    yield unread(folder, rel, faultOf(error), "closed folder");
  }
  for (const name of folders.toSorted()) yield* findBelow(join(folder, name), named(name), line);
  if (isEmpty) yield { empty: { source: folder, rel } };
}

/** One that is there already refuses to be made. */
export async function makeFolderThere(path: string, line: Pick<Line, "session" | "signal">): Promise<void> {
  const asked = { path: posix.dirname(path), name: posix.basename(path) };
  await asking(line, "/api/v1/file/folder", asked).catch((error: unknown) => {
    line.signal.throwIfAborted();
    if (!(error instanceof Fault) || ["UNAUTHORIZED", "NETWORK_ERROR"].includes(error.code)) throw error;
  });
}

function faultOf(error: unknown): Fault {
  const fault = sourceFault(error);
  if (fault instanceof Fault) return fault;
  throw error;
}

/** What couldn't be found out is named, and everything else still arrives. */
export const unread = (source: string, rel: string, { code }: Fault, as: NewFile["as"] = "unread"): NewFile => ({
  source,
  rel,
  size: 0,
  error: code,
  as,
});

/** Faults of the line or the device as a whole. */
const OF_LINE = /^(UNAUTHORIZED|NETWORK_ERROR|408|425|429|50[234])$/;

const faultOfFolder =
  ({ signal }: Line) =>
  (error: unknown): Fault => {
    signal.throwIfAborted();
    if (error instanceof Fault && !OF_LINE.test(error.code)) return error;
    throw error;
  };

async function* findThere(task: Task, line: Line): AsyncGenerator<Found> {
  for (const source of task.sources) {
    const name = source.name ?? posix.basename(source.path);
    const kind = await kindOf(source, line).catch(faultOfFolder(line));
    if (kind instanceof Fault) yield unread(source.path, name, kind);
    else if (!kind.is_dir) yield { source: source.path, rel: name, size: kind.size };
    else {
      const free = await freeFolder(task, name, line.folders);
      if (free === undefined) {
        yield { source: source.path, rel: name, size: 0, as: "skipped" };
        continue;
      }
      if (free !== name) {
        source.name = free;
        line.onNamed();
      }
      yield* findInside(source.path, free, line);
    }
  }
}

/** A folder joins one of its name. Where a file has that name, it gets the next free one, or is left out. */
async function freeFolder({ localDir, mode }: Task, name: string, { note }: FolderBook): Promise<string | undefined> {
  const place = (rel: string) => join(localDir, ...localSegments(rel));
  const isFolder = await stat(place(name)).then(
    (found) => found.isDirectory(),
    () => false,
  );
  if (isFolder || !(await isThere(place(name)))) return name;
  if (mode === SAME_NAME_MODES.skip) return undefined;
  for (const free of freeNames(name)) {
    if (await isThere(place(free))) continue;
    note([place(free)]);
    try {
      await mkdir(place(free));
      return free;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw targetFault(error);
    }
  }
  throw new Fault("TARGET_TAKEN", true);
}

/** A page tells folders and sizes from its list; what it doesn't know is asked of the device. */
async function kindOf({ path, size, isDirectory }: Source, line: Line) {
  if (isDirectory || size !== undefined) return { is_dir: isDirectory ?? false, size: size ?? 0 };
  const found = detail(await asking(line, "/api/v1/file/detail", { path }));
  if (!found) throw new LineLost("the device doesn't describe its file");
  return found;
}

async function* findInside(folder: string, rel: string, line: Line): AsyncGenerator<Found> {
  const folders: { path: string; rel: string }[] = [];
  let fetched = 0;
  let isRead = true;
  for (let index = 1; ; index++) {
    const answer = await asking(line, "/api/v1/file/list", { path: folder, index, size: PAGE }).catch(
      faultOfFolder(line),
    );
    const listed = answer instanceof Fault ? answer : (page(answer) ?? new Fault("DEVICE_ANSWER_UNKNOWN"));
    if (listed instanceof Fault) {
      yield unread(folder, rel, listed, "closed folder");
      isRead = false;
      break;
    }
    for (const { filename, path, is_dir, size } of listed.content) {
      const name = `${rel}/${filename.replaceAll("/", "_")}`;
      if (is_dir) folders.push({ path, rel: name });
      else yield { source: path, rel: name, size };
    }
    const { length } = listed.content;
    fetched += length;
    // A device that doesn't say how much there is has more of it after a full page.
    if (length === 0 || (listed.total > 0 ? fetched >= listed.total : length !== PAGE)) break;
  }
  if (isRead && fetched === 0) yield { empty: { source: folder, rel } };
  for (const inside of folders) yield* findInside(inside.path, inside.rel, line);
}
