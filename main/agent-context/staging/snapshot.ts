import { createHash } from "node:crypto";
import { type FileHandle, open, realpath, stat } from "node:fs/promises";
import { rename } from "#platform/rename.ts";
import { createSiblingTemporaryPath, removeTemporaryFile } from "../../files/atomic-file.ts";
import { isBelow } from "../../files/is-within.ts";
import { type AgentId, syncConfigKind } from "../discovery/agents.ts";
import { matchSession } from "../discovery/match.ts";
import { RedactStream } from "../masking/redact-stream.ts";
import { READ_PLAIN, readSanitizedConfig } from "../masking/scrub-config.ts";
import { unpacked } from "../packed-session.ts";
import { StageError } from "./stage-error.ts";

export type SnapshotSource = {
  agent: AgentId;
  /** The agent's folder. Nothing from outside is ever copied. */
  home: string;
  path: string;
  /** Its name on the device, which tells what kind of file it is. */
  rel: string;
};
export type Copied = { size: number; mtime: number; sha256: string };

const PIECE = 1024 * 1024;
const BLOCK = 65_536;
/** The agent may be writing the last line of a file this young. */
const YOUNG_MS = 60_000;

/** Whether the open file really lies in the agent's folder; it may have been exchanged since it was found. */
async function isFromHome(file: FileHandle, { home, path }: SnapshotSource): Promise<boolean> {
  const [real, root] = [await realpath(path), await realpath(home)];
  if (!isBelow(root, real)) return false;
  const [opened, named] = [await file.stat({ bigint: true }), await stat(real, { bigint: true })];
  return opened.isFile() && opened.ino === named.ino && opened.dev === named.dev;
}

/** Where the last complete line ends. */
async function endOfLines(file: FileHandle, size: number): Promise<number> {
  const block = Buffer.alloc(BLOCK);
  for (let end = size; end > 0; end -= BLOCK) {
    const start = Math.max(end - BLOCK, 0);
    const { bytesRead } = await file.read(block, 0, end - start, start);
    const at = block.subarray(0, bytesRead).lastIndexOf("\n");
    if (at >= 0) return start + at + 1;
  }
  return 0;
}

async function* bytesOf(file: FileHandle, size: number): AsyncGenerator<Buffer> {
  const piece = Buffer.alloc(Math.min(size, PIECE));
  for (let at = 0; at < size;) {
    const { bytesRead } = await file.read(piece, 0, Math.min(piece.length, size - at), at);
    if (!bytesRead) throw new StageError("SOURCE_INCOMPLETE", "the file has become shorter");
    at += bytesRead;
    yield piece.subarray(0, bytesRead);
  }
}

async function* masked(bytes: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  const stream = new RedactStream();
  for await (const piece of bytes) yield stream.push(piece);
  yield stream.end();
}

/** What may leave of the file. */
async function* contentOf(file: FileHandle, source: SnapshotSource, size: number, mtimeMs: number) {
  const { agent, path, rel } = source;
  const config = syncConfigKind(agent, rel);
  if (config) {
    const projection = await readSanitizedConfig(file, config, { size, mtimeMs });
    if (!projection) throw new StageError("STAGE_FAILED", "the settings can't be judged");
    yield projection;
    return;
  }
  const isSession = matchSession(agent, rel.split("/")) !== null;
  if (isSession && /\.zst$/i.test(path)) {
    yield* masked(unpacked(file, size));
    return;
  }
  const end = isSession && Date.now() - mtimeMs < YOUNG_MS ? await endOfLines(file, size) : size;
  if (isSession && !end) throw new StageError("SOURCE_INCOMPLETE", "no complete line yet");
  yield* masked(bytesOf(file, end));
  const now = await file.stat();
  // Agents only ever add to a session. One that was written anew meanwhile could be half old and half new.
  if (now.size < size || (now.size === size && now.mtimeMs !== mtimeMs))
    throw new StageError("SOURCE_INCOMPLETE", "the file was written anew");
}

/** Copies what may leave of a file. It has its name only when it is whole. */
export async function makeSnapshot(source: SnapshotSource, target: string): Promise<Copied> {
  await using file = await open(source.path, READ_PLAIN);
  if (!(await isFromHome(file, source))) throw new StageError("SOURCE_UNREADABLE", "not in the agent's folder");
  const { size, mtimeMs } = await file.stat();
  const temporary = createSiblingTemporaryPath(target);
  const hash = createHash("sha256");
  let written = 0;
  try {
    const copy = await open(temporary, "wx", 0o600);
    try {
      for await (const piece of contentOf(file, source, size, mtimeMs)) {
        hash.update(piece);
        await copy.writeFile(piece);
        written += piece.length;
      }
      const mtime = Math.floor(mtimeMs / 1000);
      await copy.utimes(mtime, mtime);
    } finally {
      await copy.close();
    }
    await rename(temporary, target);
  } catch (error) {
    await removeTemporaryFile(temporary);
    throw error;
  }
  return { size: written, mtime: Math.floor(mtimeMs / 1000), sha256: hash.digest("hex") };
}

export async function unpackedSize(path: string): Promise<number> {
  await using file = await open(path, READ_PLAIN);
  let size = 0;
  for await (const { length } of unpacked(file)) size += length;
  return size;
}
