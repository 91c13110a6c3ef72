import { copyFile, mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, posix } from "node:path";
import { zipSync } from "fflate";
import { FileType, LocalTaskStatus, LocalTaskType, SAME_NAME_MODES } from "#shared/device-files.ts";
import { filledText, finite, record, wholeList } from "#shared/readers.ts";
import { UPLOAD_PATH } from "#shared/transfer/device-upload.ts";
import { noBody } from "../../http/routes.ts";
import { type Device, type Endpoint, endpoint, keptFor } from "../device.ts";
import type { FileEntry } from "../files/entry.ts";
import { copyEntry, entryOf, freePath, realPath, renameEntry, walk } from "../files/folder.ts";
import { keepNotes } from "../moved.ts";
import { notFound, ok, refusal } from "../replies.ts";
import { eventStream } from "../streamed.ts";
import { dateLikeSource, partOf, storing, takePiece } from "../files/upload-parts.ts";
import { freeId } from "../tags.ts";

const path = filledText(4096);
const TASKS = "/api/v1/file/tasks";
const CONTENT_FORM = "canonical-markdown";
const CHUNK = 65_536;

type Task = {
  id: number;
  name: string;
  type: number;
  status: number;
  target_path: string;
  source_paths: string[];
  total_size: number;
  complete_size: number;
  created_at: number;
  finished_at?: number;
  error_code?: number;
};
const SOURCE_LOST = 62_002;
const tasksOf = keptFor(() => new Map<number, Task>());
/** What a task hasn't done yet. */
const leftOf = new WeakMap<Task, string[]>();
const atWork = new WeakSet<Task>();
/** Work with more things is still going on when its start is answered. */
const AT_ONCE = 100;

type Processed = { path: string; status: "done" | "failed"; reason: string; at: number };
const processed = keptFor(() => new Map<string, Processed[]>());
const processedBy = (device: Device, key: string) => processed(device).get(key) ?? [];

/** The device couldn't make anything of a file. The next try goes well. */
export function failProcessing(device: Device, key: string, file: string): void {
  const one: Processed = {
    path: file,
    status: "failed",
    reason: "out of memory",
    at: Math.floor(device.world.now() / 1000),
  };
  processed(device).set(key, [one, ...processedBy(device, key)]);
}

/** Whether the device has yet to make something of a file in one of these ways. Until then it knows it by its name alone. */
export const isUnprocessed = (device: Device, file: string, ...keys: string[]): boolean =>
  keys.some((key) => processedBy(device, key).some(({ path: at, status }) => at === file && status === "failed"));

/** How far the device is with each of its works on a file. */
export function stagesOf(device: Device, { path: file, file_type: type }: FileEntry) {
  const stage = (key: string, ...types: number[]) =>
    types.includes(type) ? (isUnprocessed(device, file, key) ? "failed" : "done") : "na";
  const document = stage("document", FileType.Document);
  return {
    thumbnail: stage("thumbnail", FileType.Image, FileType.Video),
    ocr: stage("ocr", FileType.Image),
    document,
    // What a text is about is told by its words.
    index: type === FileType.Document ? document : stage("vision", FileType.Image),
    retryable: isUnprocessed(device, file, "document"),
  };
}

/** Packs all of it into one archive, which is named after the first entry. */
async function pack({ files }: Device, { source_paths: sources, target_path: folder }: Task): Promise<boolean> {
  const entries: Record<string, Uint8Array> = {};
  const add = async (from: string, name: string) => {
    const real = realPath(files, from);
    if (real !== undefined) entries[name] = await readFile(real);
  };
  for (const source of sources) {
    const found = await entryOf(files, source);
    if (!found) return false;
    const above = posix.dirname(source).length + (posix.dirname(source) === "/" ? 0 : 1);
    if (!found.is_dir) await add(source, posix.basename(source));
    else for await (const item of walk(files, source)) if (!item.is_dir) await add(item.path, item.path.slice(above));
  }
  const [first = "Archive"] = sources;
  const place = await freePath(files, posix.join(folder, `${posix.parse(first).name}.zip`));
  const real = realPath(files, place);
  if (real === undefined) return false;
  await writeFile(real, zipSync(entries));
  await files.update(place);
  return true;
}

async function sizeOf({ files }: Device, paths: readonly string[]): Promise<number> {
  let sum = 0;
  for (const source of paths) {
    const found = await entryOf(files, source);
    if (!found?.is_dir) sum += found?.size ?? 0;
    else for await (const { is_dir, size } of walk(files, source)) sum += is_dir ? 0 : size;
  }
  return sum;
}

/** Copies or moves one thing after the other, until that is paused or called off. What can't be done stays for the next try. */
async function work(device: Device, task: Task): Promise<void> {
  const { files, world } = device;
  const isMove = task.type === LocalTaskType.Move;
  const left = leftOf.get(task) ?? [...task.source_paths];
  const lost: string[] = [];
  leftOf.set(task, left);
  const putOne = async (source: string): Promise<boolean> => {
    const bytes = await sizeOf(device, [source]);
    // Two sources of one name would find the same place free.
    const isPut = await storing.run("", async () => {
      const place = await freePath(files, posix.join(task.target_path, posix.basename(source)));
      if (!isMove) return copyEntry(files, source, place);
      const isMoved = await renameEntry(files, source, place);
      if (isMoved) keepNotes(device, source, place);
      return isMoved;
    });
    if (isPut) task.complete_size += bytes;
    return isPut;
  };
  while (task.status === LocalTaskStatus.Doing) {
    const source = left.shift();
    if (source === undefined) break;
    if (!(await putOne(source).catch(() => false))) lost.push(source);
  }
  left.push(...lost);
  if (task.status === LocalTaskStatus.Doing) end(task, lost.length === 0, world.now());
}

const end = (task: Task, isDone: boolean, now: number) =>
  Object.assign(task, {
    finished_at: Math.floor(now / 1000),
    ...(isDone
      ? { status: LocalTaskStatus.Finish, complete_size: task.total_size, error_code: 0 }
      : { status: LocalTaskStatus.Fail, error_code: SOURCE_LOST }),
  });

/** What can't be done is told by the task's status. */
async function runTask(device: Device, task: Task): Promise<Task> {
  task.status = LocalTaskStatus.Doing;
  if (task.type === LocalTaskType.Compress)
    return storing.run("", async () => end(task, await pack(device, task).catch(() => false), device.world.now()));
  if (atWork.has(task)) return task;
  atWork.add(task);
  const working = work(device, task).finally(() => atWork.delete(task));
  if (task.source_paths.length <= AT_ONCE) await working;
  return task;
}

const changeTask = (action: "pause" | "cancel", status: number) =>
  endpoint("POST", `${TASKS}/:id/${action}`, noBody, ({ params }, device) => {
    const task = tasksOf(device).get(Number(params.id));
    return task ? ok(Object.assign(task, { status })) : notFound("task not found");
  });
const goOn = (action: "resume" | "retry") =>
  endpoint("POST", `${TASKS}/:id/${action}`, noBody, async ({ params }, device) => {
    const task = tasksOf(device).get(Number(params.id));
    return task ? ok(await runTask(device, task)) : notFound("task not found");
  });

/** What the device does with its files by itself. */
export const fileWorkEndpoints: Endpoint[] = [
  endpoint("GET", TASKS, noBody, (_, device) => ok({ list: [...tasksOf(device).values()].toReversed() })),
  endpoint(
    "POST",
    TASKS,
    record({ type: finite, source_paths: wholeList(path), target_path: path }),
    async ({ body }, device) => {
      const tasks = tasksOf(device);
      const task = {
        id: freeId(tasks),
        name: posix.basename(body.source_paths[0] ?? body.target_path),
        status: LocalTaskStatus.Doing,
        total_size: await sizeOf(device, body.source_paths),
        complete_size: 0,
        created_at: Math.floor(device.world.now() / 1000),
        ...body,
      };
      tasks.set(task.id, task);
      return ok(await runTask(device, task));
    },
  ),
  changeTask("pause", LocalTaskStatus.Pause),
  changeTask("cancel", LocalTaskStatus.Cancel),
  goOn("resume"),
  goOn("retry"),
  endpoint("DELETE", `${TASKS}/:id`, noBody, ({ params }, device) => {
    const task = tasksOf(device).get(Number(params.id));
    if (!task) return notFound("task not found");
    // What still runs of it ends.
    if (task.status === LocalTaskStatus.Doing) task.status = LocalTaskStatus.Cancel;
    tasksOf(device).delete(task.id);
    return ok();
  }),

  endpoint("GET", UPLOAD_PATH, noBody, ({ query }, device) => partOf(query.get("key") ?? "", device)),
  // Whole files come as a form, long ones as raw pieces.
  endpoint("POST", UPLOAD_PATH, noBody, async ({ form, flowing, query }, device) => {
    if (flowing) return takePiece(query, flowing, device);
    const { files } = device;
    const folder = form?.fields.get("path");
    const file = form?.file;
    if (folder === undefined || !file) return refusal(400, "malformed body");
    return storing.run("", async () => {
      const wanted = posix.join(folder, file.name);
      const there = await entryOf(files, wanted);
      const mode = Number(form.fields.get("mod"));
      if (there && mode === SAME_NAME_MODES.skip) return ok(there);
      const isReplaced = there?.is_dir === false && mode === SAME_NAME_MODES.overwrite;
      const stored = isReplaced ? wanted : await freePath(files, wanted);
      const real = realPath(files, stored);
      if (real === undefined) return refusal(403, "outside the device's files", { code: 64_003 });
      await mkdir(dirname(real), { recursive: true });
      await copyFile(file.at, real);
      await dateLikeSource(real, query);
      return ok(await files.update(stored));
    });
  }),

  endpoint("POST", "/api/v1/file/folder/stat", record({ path }), ({ body }, { files }) =>
    eventStream(async function* () {
      const sum = { total_files: 0, total_dirs: 0, total_size: 0 };
      for await (const item of walk(files, body.path)) {
        if (item.is_dir) sum.total_dirs++;
        else sum.total_files++;
        sum.total_size += item.size;
        yield { event: "progress", data: { ...sum } };
      }
      yield { event: "done", data: sum };
    }),
  ),

  endpoint("GET", "/api/v1/file/content", noBody, async ({ query }, { files }) => {
    const answer = (fields: object) => ok({ representation: CONTENT_FORM, ...fields });
    if (query.get("capabilities")) return answer({ status: "supported" });
    const found = await entryOf(files, query.get("path") ?? "");
    if (!found) return refusal(404, "file not found", { code: 65_000, type: "not_found" });
    const real = realPath(files, found.path) ?? "";
    const made = await (await import("../../documents/text-of.ts")).textOf(real).catch(() => "failed" as const);
    if (typeof made === "string") return answer({ status: made });
    const body = Buffer.from(made.text);
    const offset = Number(query.get("offset") ?? 0);
    const end = wholeCharacters(body, Math.min(offset + CHUNK, body.length));
    const version = `v${found.mtime}-${found.size}`;
    return answer({
      status: "ready",
      content: body.subarray(offset, end).toString("utf8"),
      source_version: version,
      artifact_version: version,
      offset,
      next_offset: end,
      body_bytes: body.length,
      eof: end === body.length,
      ...(made.pages && { page_count: made.pages }),
    });
  }),

  endpoint("POST", "/api/v1/file/document/retry", record({ path }), ({ body }, device) => {
    for (const file of processedBy(device, "document")) if (file.path === body.path) file.status = "done";
    return ok();
  }),
  endpoint("GET", "/api/v1/file/pipelines/:key/files", noBody, ({ params: { key } }, device) => {
    const files = processedBy(device, key);
    const count = (status: string) => files.filter((file) => file.status === status).length;
    const counts = { pending: 0, done: count("done"), failed: count("failed") };
    return ok({ key, enabled: true, retry_supported: true, counts, files });
  }),
  endpoint("POST", "/api/v1/file/pipelines/:key/retry", noBody, ({ params: { key } }, device) => {
    const failed = processedBy(device, key).filter(({ status }) => status === "failed");
    for (const file of failed) file.status = "done";
    return ok({ key, submitted: failed.length });
  }),
];

/** The end before a character that would be cut. */
function wholeCharacters(body: Buffer, end: number): number {
  let at = end;
  while (at < body.length && at > 0 && ((body[at] ?? 0) & 0xc0) === 0x80) at--;
  return at;
}
