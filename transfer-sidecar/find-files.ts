import { mkdir, opendir, stat } from "node:fs/promises";
import { basename, join, posix } from "node:path";
import { count, filledText, finite, flag, list, openRecord, or, text } from "#shared/readers.ts";
import { flawOfRel } from "#shared/transfer/upload-name.ts";
import { call, type Session } from "./device-line.ts";
import { Fault, LineLost, overCuts, sourceFault, targetFault } from "./faults.ts";
import { localSegments } from "./local-names.ts";
import { sizeOf } from "./quick-disk.ts";
import type { NewFile, Source, Task } from "./store.ts";

export type Found = NewFile | "skipped" | "folder";
type Line = { session: Session; signal: AbortSignal };

const PAGE = 500;
const page = openRecord({
  total: or(finite, 0),
  content: list(
    openRecord({ filename: text(8192), path: filledText(32_768), is_dir: or(flag, false), size: or(count, 0) }),
  ),
});
const detail = openRecord({ is_dir: flag, size: or(count, 0) });

/** A call whose repetition does no harm. */
const asking = ({ session, signal }: Line, path: string, body: unknown) =>
  overCuts(() => call(session, path, body, signal), {
    progress: () => 0,
    signal,
    renew: async () => void (session.origin = (await session.nextOrigin?.()) ?? session.origin),
  });

/** Turns what the user has chosen into files, the first of them at once. */
export const findFiles = (task: Task, line: Line): AsyncGenerator<Found> =>
  task.kind === "upload" ? findHere(task, line) : findThere(task, line);

async function* findHere(task: Task, line: Line): AsyncGenerator<Found> {
  for (const { path } of task.sources) {
    const name = basename(path);
    // What was chosen itself may be a link; those inside folders could lead anywhere.
    const found = await stat(path).catch(faultOf);
    if (found instanceof Fault) yield { source: path, rel: name, size: 0, error: found.code };
    else if (found.isFile()) yield { source: path, rel: name, size: found.size };
    else if (found.isDirectory()) yield* findBelow(path, name, task, line);
    else yield "skipped";
  }
}

async function* findBelow(folder: string, rel: string, task: Task, line: Line): AsyncGenerator<Found> {
  let isEmpty = true;
  let entries;
  try {
    entries = await opendir(folder, { bufferSize: 256 });
  } catch (error) {
    yield { source: folder, rel, size: 0, error: faultOf(error).code };
    return;
  }
  const folders: string[] = [];
  for await (const entry of entries) {
    line.signal.throwIfAborted();
    isEmpty = false;
    const source = join(folder, entry.name);
    const name = `${rel}/${entry.name}`;
    if (entry.isDirectory()) folders.push(entry.name);
    else if (!entry.isFile()) yield "skipped";
    else if (flawOfRel(name)) yield { source, rel: name, size: 0, error: "62022" };
    else yield { source, rel: name, size: await sizeOf(source).catch(() => 0) };
  }
  for (const name of folders.toSorted()) yield* findBelow(join(folder, name), `${rel}/${name}`, task, line);
  if (!isEmpty) return;
  const path = posix.join(task.targetPath, rel);
  // One that is there already refuses to be made.
  await asking(line, "/api/v1/file/folder", { path: posix.dirname(path), name: posix.basename(path) }).catch(
    (error: unknown) => {
      if (!(error instanceof Fault) || ["UNAUTHORIZED", "NETWORK_ERROR"].includes(error.code)) throw error;
    },
  );
  yield "folder";
}

function faultOf(error: unknown): Fault {
  const fault = sourceFault(error);
  if (fault instanceof Fault) return fault;
  throw error;
}

async function* findThere(task: Task, line: Line): AsyncGenerator<Found> {
  for (const source of task.sources) {
    const name = source.name ?? posix.basename(source.path);
    const kind = await kindOf(source, line);
    if (kind.is_dir) yield* findInside(source.path, name, task, line);
    else yield { source: source.path, rel: name, size: kind.size };
  }
}

/** A page tells folders and sizes from its list; what it doesn't know is asked of the device. */
async function kindOf({ path, size, isDirectory }: Source, line: Line) {
  if (isDirectory || size !== undefined) return { is_dir: isDirectory ?? false, size: size ?? 0 };
  const found = detail(await asking(line, "/api/v1/file/detail", { path }));
  if (!found) throw new LineLost("the device doesn't describe its file");
  return found;
}

async function* findInside(folder: string, rel: string, task: Task, line: Line): AsyncGenerator<Found> {
  const folders: { path: string; rel: string }[] = [];
  let fetched = 0;
  for (let index = 1; ; index++) {
    const listed = page(await asking(line, "/api/v1/file/list", { path: folder, index, size: PAGE }));
    if (!listed) throw new Fault("DEVICE_ANSWER_UNKNOWN", true);
    for (const { filename, path, is_dir, size } of listed.content) {
      const name = `${rel}/${filename.replaceAll("/", "_")}`;
      if (is_dir) folders.push({ path, rel: name });
      else yield { source: path, rel: name, size };
    }
    fetched += listed.content.length;
    if (listed.content.length === 0 || fetched >= listed.total) break;
  }
  if (fetched === 0) {
    try {
      await mkdir(join(task.localDir, ...localSegments(rel)), { recursive: true });
      yield "folder";
    } catch (error) {
      const fault = targetFault(error);
      if (!(fault instanceof Fault) || fault.ofAll) throw fault;
      yield { source: folder, rel, size: 0, error: fault.code };
    }
  }
  for (const inside of folders) yield* findInside(inside.path, inside.rel, task, line);
}
