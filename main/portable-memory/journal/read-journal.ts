import { createReadStream } from "node:fs";
import { open, readdir } from "node:fs/promises";
import { join } from "node:path";
import { count } from "#shared/readers.ts";
import { parsed, readEvent, type ReadableEvent, seqOf } from "./event.ts";
import { readIdentity } from "./identity.ts";
import { DAY_FILE, dayOf, dayPaths, journalDir, MONTH_FOLDER } from "./places.ts";

export const LONGEST_LINE = 262_144;
const CHUNK = 65_536;
const LINE_FEED = 10;

export const isMissing = (error: unknown): boolean => (error as NodeJS.ErrnoException | undefined)?.code === "ENOENT";

/** The lines of a file that may be larger than the memory. A missing file has none. */
export async function* journalLines(file: string): AsyncGenerator<string> {
  for await (const line of rawLines(file)) yield line.toString();
}

/** The same, byte for byte. */
export async function* rawLines(file: string, longest = LONGEST_LINE): AsyncGenerator<Buffer> {
  const stream = createReadStream(file, { highWaterMark: CHUNK });
  let pending: Buffer[] = [];
  let length = 0;
  const take = (piece: Buffer) => {
    length += piece.length;
    if (length > longest) throw new Error("journal-line-too-large");
    pending.push(piece);
  };
  const line = () => {
    const whole = Buffer.concat(pending);
    pending = [];
    length = 0;
    return whole;
  };
  try {
    for await (const chunk of stream as AsyncIterable<Buffer>) {
      let from = 0;
      for (let end = chunk.indexOf(LINE_FEED); end >= 0; end = chunk.indexOf(LINE_FEED, from)) {
        take(chunk.subarray(from, end));
        if (length) yield line();
        from = end + 1;
      }
      if (from < chunk.length) take(chunk.subarray(from));
    }
    if (length) yield line();
  } catch (error) {
    if (!isMissing(error)) throw error;
  } finally {
    stream.destroy();
  }
}

/** What a file was like when it was read. Whatever was made of it holds as long as this is the same. */
export type Version = { size: number; mtimeMs: number; ctimeMs: number };
export const NO_FILE: Version = { size: 0, mtimeMs: 0, ctimeMs: 0 };

export const sameVersion = (one: Version, other: Version): boolean =>
  one.size === other.size && one.mtimeMs === other.mtimeMs && one.ctimeMs === other.ctimeMs;

export const versionOf = ({ size, mtimeMs, ctimeMs }: Version): Version => ({ size, mtimeMs, ctimeMs });

export type JournalSnapshot = { content: Buffer; events: ReadableEvent[]; version: Version };

/** One state of the whole file. Fails with "source-changed" when it changes meanwhile. */
export async function readJournalSnapshot(file: string): Promise<JournalSnapshot> {
  const handle = await open(file, "r");
  try {
    const before = versionOf(await handle.stat());
    const content = Buffer.allocUnsafe(before.size);
    for (let at = 0; at < content.length;) {
      const { bytesRead } = await handle.read(content, at, content.length - at, at);
      if (!bytesRead) throw new Error("source-changed");
      at += bytesRead;
    }
    if (!sameVersion(before, versionOf(await handle.stat()))) throw new Error("source-changed");
    return { content, events: eventsIn(content), version: before };
  } finally {
    await handle.close();
  }
}

function eventsIn(content: Buffer): ReadableEvent[] {
  const events: ReadableEvent[] = [];
  for (let from = 0; from < content.length;) {
    const found = content.indexOf(LINE_FEED, from);
    const end = found < 0 ? content.length : found;
    const event = end > from ? readEvent(content.toString("utf8", from, end)) : undefined;
    if (event) events.push(event);
    from = end + 1;
  }
  return events;
}

/** Names of the account's day files, the oldest first. An unreadable folder has none. */
export async function journalDays(accountFolder: string): Promise<string[]> {
  const journal = journalDir(accountFolder);
  const months = (await readdir(journal).catch(() => [])).filter((name) => MONTH_FOLDER.test(name));
  const days = await Promise.all(months.map((month) => readdir(join(journal, month)).catch(() => [])));
  return days
    .flatMap((names, at) => names.filter((name) => DAY_FILE.test(name) && name.startsWith(months[at] ?? "")))
    .map((name) => name.slice(0, 10))
    .sort();
}

/** The highest number that the account has given to an event. */
export async function readLastSeq(accountFolder: string): Promise<number> {
  let highest = count((await readIdentity(accountFolder))["seqHighWater"]) ?? 0;
  for (const day of await journalDays(accountFolder)) {
    const paths = dayPaths(accountFolder, day);
    if (paths) highest = Math.max(highest, await lastSeqIn(paths.journal));
  }
  return highest;
}

/** Numbers grow within a file, so its end suffices, however long the history is. */
async function lastSeqIn(file: string): Promise<number> {
  const handle = await open(file, "r").catch(() => undefined);
  if (!handle) return 0;
  try {
    const { size } = await handle.stat();
    for (let length = CHUNK; ; length *= 4) {
      const from = Math.max(0, size - length);
      const { buffer, bytesRead } = await handle.read(Buffer.allocUnsafe(size - from), 0, size - from, from);
      const lines = buffer.toString("utf8", 0, bytesRead).split("\n");
      // The first one may have begun before.
      const seqs = lines.slice(from ? 1 : 0).flatMap((line) => seqOf(line) ?? []);
      if (seqs.length) return Math.max(...seqs);
      if (!from) return 0;
    }
  } catch {
    return 0;
  } finally {
    await handle.close();
  }
}

/** The last events of today, as they stand there. */
export async function readDayTail(accountFolder: string, limit: number, now = Date.now()): Promise<unknown[]> {
  const most = Number.isNaN(limit) ? 0 : Math.min(100, Math.max(0, Math.floor(limit)));
  const paths = dayPaths(accountFolder, dayOf(now));
  if (!most || !paths) return [];
  const last: unknown[] = [];
  for await (const line of journalLines(paths.journal)) {
    const event = parsed(line);
    if (event === undefined) continue;
    last.push(event);
    if (last.length > most) last.shift();
  }
  return last;
}
