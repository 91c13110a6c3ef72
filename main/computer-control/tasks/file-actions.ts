import { randomBytes } from "node:crypto";
import { lstat, open, opendir, readdir, realpath, rm } from "node:fs/promises";
import { join } from "node:path";
import { rename } from "#platform/rename.ts";
import { Refusal } from "../answers.ts";
import { privateComputerPath } from "../private-paths.ts";
import { type ComputerEnvironment, rulesOf } from "./computer-request.ts";
import { type ComputerTaskPlan, LONGEST_SENT } from "./plan.ts";
import { sha256 } from "./request.ts";
import { type ComputerTarget, inspectComputerPath, pathChanged, readPart, unsafe, withPlannedFile } from "./target.ts";

const MOST_LOOKED_AT = 50_000;
/** What is left of a task's time when a search ends with what it has. */
const TO_ANSWER = 2000;

export type FileTools = {
  /** Into the system's bin, from which the user can take it back. */
  discard: (path: string) => Promise<void>;
  fetch: typeof fetch;
};

/** Does what was planned and agreed to, or nothing. */
export async function executeComputerFile(
  { payload, target, request }: ComputerTaskPlan,
  environment: ComputerEnvironment,
  tools: FileTools,
  signal: AbortSignal,
): Promise<Record<string, unknown>> {
  if (!target) throw unsafe();
  const { action, arguments: given } = payload;
  const { path } = target;
  signal.throwIfAborted();
  if (action === "files.read") {
    return withPlannedFile(target, environment, async (handle, size) => {
      const offset = given.offset ?? 0;
      const bytes = await readPart(handle, offset, Math.max(0, Math.min(given.length!, size - offset)));
      if (sha256(bytes.toString("base64")) !== target.content_digest) throw pathChanged();
      return { path, size, offset, next_offset: offset + bytes.length, data: bytes.toString("base64") };
    });
  }
  if (action === "files.send") return send(target, environment, given.url!, given.recipient!, tools, signal);
  if (action === "files.create") return create(target, given.content!);
  await stillPlanned(target, environment);
  if (action === "files.delete") {
    await tools.discard(path);
    return { path, deleted: true };
  }
  if (action === "files.write") return write(target, environment, given.content!);
  if (!target.directory) throw unsafe();
  if (action === "files.list") return list(target, given.limit!, given.after);
  const forMs = request.timeout_ms - Math.min(TO_ANSWER, request.timeout_ms / 2);
  return search(target, environment, given.query!, given.limit!, given.max_depth!, forMs, signal);
}

async function stillPlanned(target: ComputerTarget, environment: ComputerEnvironment): Promise<void> {
  const now = await inspectComputerPath(target.path, environment, true);
  if (now.path !== target.path || now.identity !== target.identity) throw pathChanged();
}

/** The very bytes that were agreed to, to the very address: a redirection would be another one. */
async function send(
  target: ComputerTarget,
  environment: ComputerEnvironment,
  url: string,
  recipient: string,
  tools: FileTools,
  signal: AbortSignal,
): Promise<Record<string, unknown>> {
  const bytes = await withPlannedFile(target, environment, (handle, size) =>
    readPart(handle, 0, Math.min(size, LONGEST_SENT)),
  );
  if (sha256(bytes.toString("base64")) !== target.content_digest) throw pathChanged();
  const name = encodeURIComponent(rulesOf(environment.platform).basename(target.path));
  const response = await tools.fetch(url, {
    method: "POST",
    body: new Uint8Array(bytes),
    redirect: "error",
    signal,
    headers: {
      "content-type": "application/octet-stream",
      "x-file-name": name,
      "x-recipient": encodeURIComponent(recipient),
    },
  });
  await response.body?.cancel();
  if (!response.ok) throw new Refusal("pc_powershell_file_send_refused", "the file wasn't taken");
  return { path: target.path, sent: bytes.length, status: response.status };
}

async function create({ path }: ComputerTarget, content: string): Promise<Record<string, unknown>> {
  const file = await open(path, "wx", 0o600).catch((error: unknown) => {
    const isThere = (error as NodeJS.ErrnoException).code === "EEXIST";
    throw isThere ? new Refusal("pc_powershell_file_exists", "there is a file of this name") : error;
  });
  try {
    // A link may have taken the place of the folder since the user was asked.
    if ((await realpath(path)) !== path) throw pathChanged();
    await file.writeFile(content);
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  } finally {
    await file.close();
  }
  return { path, written: Buffer.byteLength(content) };
}

/** Written beside it first, so that there is always a whole file. */
async function write(target: ComputerTarget, environment: ComputerEnvironment, content: string) {
  const { path } = target;
  const temporary = `${path}.${randomBytes(4).toString("hex")}.tmp`;
  const { mode, nlink } = await lstat(path);
  if (nlink !== 1) throw pathChanged();
  const file = await open(temporary, "wx", mode & 0o777);
  try {
    await file.writeFile(content);
    await file.sync();
    await file.close();
    await stillPlanned(target, environment);
    await rename(temporary, path);
  } catch (error) {
    await file.close().catch(() => {});
    await rm(temporary, { force: true });
    throw error;
  }
  return { path, written: Buffer.byteLength(content) };
}

async function describe(path: string, name: string) {
  const found = await lstat(path).catch(() => undefined);
  const kind = found?.isDirectory() ? "directory" : found?.isFile() ? "file" : "other";
  return { name, kind, ...(kind === "file" && { size: found!.size }) };
}

async function list({ path }: ComputerTarget, limit: number, after: string | undefined) {
  const names = (await readdir(path)).toSorted((a, b) => (a < b ? -1 : 1));
  const left = after === undefined ? names : names.filter((name) => name > after);
  const page = left.slice(0, limit);
  const entries = await Promise.all(page.map((name) => describe(join(path, name), name)));
  return { path, entries, ...(left.length > page.length && { next_after: page.at(-1) }) };
}

type Found = { path: string; name: string; isFolder: boolean; isPrivate: boolean };

/** All that lies below a folder, the nearest first. Private places aren't entered, unless it is one itself. */
async function* below(target: ComputerTarget, controlRoot: string, deepest: number): AsyncGenerator<Found> {
  let folders = [target.path];
  for (let depth = 0; depth <= deepest && folders.length; depth++) {
    const next: string[] = [];
    for (const folder of folders) {
      const entries = await opendir(folder).catch(() => []);
      for await (const entry of entries) {
        const { name } = entry;
        const path = join(folder, name);
        const isPrivate = !target.private && privateComputerPath(path, controlRoot);
        const isFolder = entry.isDirectory();
        if (isFolder && !isPrivate) next.push(path);
        yield { path, name, isFolder, isPrivate };
      }
    }
    folders = next;
  }
}

/** By name. What was found counts, even if the time doesn't suffice for all. */
async function search(
  target: ComputerTarget,
  environment: ComputerEnvironment,
  query: string,
  limit: number,
  deepest: number,
  forMs: number,
  signal: AbortSignal,
) {
  // A Mac writes "ö" as two letters.
  const comparable = (text: string) => text.normalize("NFC").toLowerCase();
  const wanted = comparable(query);
  const begun = performance.now();
  const entries: Record<string, unknown>[] = [];
  const answer = (complete: boolean) => ({ path: target.path, entries, complete });
  let looked = 0;
  for await (const { path, name, isFolder, isPrivate } of below(target, environment.controlRoot, deepest)) {
    signal.throwIfAborted();
    if (++looked > MOST_LOOKED_AT || performance.now() - begun > forMs) return answer(false);
    if (isPrivate || !comparable(name).includes(wanted)) continue;
    entries.push({ path, kind: isFolder ? "directory" : "file" });
    if (entries.length >= limit) return answer(false);
  }
  return answer(true);
}
