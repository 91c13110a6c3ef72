import { type FileHandle, open, truncate } from "node:fs/promises";
import { dirname } from "node:path";
import { InTurn } from "#shared/in-turn.ts";
import { type JournalEvent, type NewEvent, parsed, shortName, truncateText } from "./event.ts";
import { dayOf, dayPaths, privateFolder } from "./places.ts";
import { rawLines, readLastSeq } from "./read-journal.ts";

const MOST_PENDING_BYTES = 32 * 1024 * 1024;
const BATCH_BYTES = 1024 * 1024;
/** After a write that failed, for example because the disk is full. */
const AGAIN_MS = 2000;
const MINUTE = 60_000;

type Waiting = {
  line: Buffer;
  day: string;
  event: JournalEvent;
  written: (event: JournalEvent) => void;
};
type OpenDay = { day: string; path: string; file: FileHandle; size: number };

type Options = {
  /** Told when nothing reaches the disk any more, and when it does again. */
  onTrouble?: (isInTrouble: boolean) => void;
  againMs?: number;
};

/** Writes the events of one account, in their order. Nobody else appends to its journal. */
export class JournalWriter {
  readonly #folder: string;
  readonly #options: Options;
  /** One write or deletion at a time. */
  readonly #turns = new InTurn();
  #lastSeq = 0;
  #queue: Waiting[] = [];
  #open: OpenDay | undefined;
  #isWriting = false;
  #isInTrouble = false;
  #today = { day: "", events: 0 };
  #dropped = 0;
  #pendingBytes = 0;
  #minute = { at: Number.NaN, day: "" };

  constructor(accountFolder: string, options: Options = {}) {
    this.#folder = accountFolder;
    this.#options = options;
  }

  /** Events that were given up because too many waited. */
  get droppedCount(): number {
    return this.#dropped;
  }
  get pendingCount(): number {
    return this.#queue.length;
  }
  get pendingBytes(): number {
    return this.#pendingBytes;
  }
  get isInTrouble(): boolean {
    return this.#isInTrouble;
  }
  get todayEventCount(): number {
    return this.#today.day === dayOf(Date.now()) ? this.#today.events : 0;
  }

  /** To be awaited before the first event. */
  async init(): Promise<void> {
    await privateFolder(this.#folder);
    this.#lastSeq = await readLastSeq(this.#folder);
    // A damaged line must not keep the day from going on.
    await this.#countToday().catch(() => {});
  }

  /** Settles with the event as it was written. Fails only when too many wait already. */
  append(given: NewEvent, now = Date.now()): Promise<JournalEvent> {
    const { text, truncated } = truncateText(given.text);
    const event: JournalEvent = {
      seq: this.#lastSeq + 1,
      ts: now,
      type: given.type,
      app: shortName(given.app),
      title: shortName(given.title),
      text,
      device_mono: given.device_mono,
      ...((given.meta || truncated) && { meta: { ...given.meta, ...(truncated && { truncated }) } }),
    };
    const line = Buffer.from(`${JSON.stringify(event)}\n`);
    if (this.#pendingBytes + line.length > MOST_PENDING_BYTES) {
      this.#dropped++;
      return Promise.reject(new Error("journal-queue-full"));
    }
    this.#lastSeq = event.seq;
    this.#pendingBytes += line.length;
    const { promise, resolve } = Promise.withResolvers<JournalEvent>();
    this.#queue.push({ line, day: this.#dayOf(now), event, written: resolve });
    void this.#writeAll();
    return promise;
  }

  /** Settles when every event stands on the disk. Fails when the disk doesn't take them. */
  async drain(): Promise<void> {
    while (this.#queue.length) if (!(await this.#writeNext())) throw new Error("journal-not-written");
    await this.#turns.run("", async () => this.#open?.file.datasync());
  }

  /** For what changes the files: it runs between two writes. */
  between<T>(work: () => Promise<T>): Promise<T> {
    return this.#turns.run("", async () => {
      await this.#closeDay();
      try {
        return await work();
      } finally {
        await this.#countToday().catch(() => {});
      }
    });
  }

  close(): Promise<void> {
    return this.#turns.run("", () => this.#closeDay());
  }

  async #writeAll(): Promise<void> {
    if (this.#isWriting) return;
    this.#isWriting = true;
    while (this.#queue.length) {
      if (await this.#writeNext()) continue;
      await new Promise((resolve) => setTimeout(resolve, this.#options.againMs ?? AGAIN_MS));
    }
    this.#isWriting = false;
  }

  /** Writes what has gathered for the next day in line. False when the disk doesn't take it; then it stays. */
  #writeNext(): Promise<boolean> {
    return this.#turns.run("", async () => {
      const day = this.#queue[0]?.day;
      if (day === undefined) return true;
      let length = 0;
      const other = this.#queue.findIndex((waiting) => {
        length += waiting.line.length;
        return waiting.day !== day || length > BATCH_BYTES;
      });
      const batch = this.#queue.slice(0, other < 0 ? undefined : Math.max(1, other));
      const bytes = Buffer.concat(batch.map(({ line }) => line));
      try {
        const open = await this.#openDay(day);
        try {
          await open.file.appendFile(bytes);
        } catch (error) {
          // What got through of it would stand there twice.
          await truncate(open.path, open.size).catch(() => this.#closeDay());
          throw error;
        }
        open.size += bytes.length;
      } catch {
        this.#troubleIs(true);
        return false;
      }
      this.#queue = this.#queue.slice(batch.length);
      this.#pendingBytes -= bytes.length;
      const today = this.#dayOf(Date.now());
      if (this.#today.day !== today) {
        // After midnight, or when the clock was set.
        this.#today = { day: today, events: 0 };
        await this.#countToday().catch(() => {});
      } else if (day === today) this.#today.events += batch.length;
      this.#troubleIs(false);
      for (const { event, written } of batch) written(event);
      return true;
    });
  }

  #troubleIs(now: boolean): void {
    if (this.#isInTrouble === now) return;
    this.#isInTrouble = now;
    this.#options.onTrouble?.(now);
  }

  async #openDay(day: string): Promise<OpenDay> {
    if (this.#open?.day === day) return this.#open;
    await this.#closeDay();
    const { journal } = dayPaths(this.#folder, day)!;
    await privateFolder(dirname(journal));
    const file = await open(journal, "a+", 0o600);
    try {
      return (this.#open = { day, path: journal, file, size: await endOfLines(file, journal) });
    } catch (error) {
      await file.close();
      throw error;
    }
  }

  async #closeDay(): Promise<void> {
    const open = this.#open;
    this.#open = undefined;
    await open?.file.close();
  }

  async #countToday(): Promise<void> {
    const day = dayOf(Date.now());
    let events = 0;
    for await (const line of rawLines(dayPaths(this.#folder, day)!.journal)) if (line.length) events++;
    this.#today = { day, events };
  }

  /** The same for a whole minute, in every time zone. */
  #dayOf(time: number): string {
    const at = Math.floor(time / MINUTE);
    if (at !== this.#minute.at) this.#minute = { at, day: dayOf(time) };
    return this.#minute.day;
  }
}

/**
 * Whoever was killed while it wrote can have left the begin of a line, which nobody was told of. It goes, or the next
 * event would be a part of it. Windows cuts no file that was opened for its end alone, so that takes the path.
 */
async function endOfLines(file: FileHandle, path: string): Promise<number> {
  const { size } = await file.stat();
  let length = 0;
  let end = Buffer.alloc(0);
  let feed = -1;
  while (feed < 0 && length < size) {
    length = Math.min(size, Math.max(length * 4, 4096));
    end = Buffer.alloc(length);
    await file.read(end, 0, length, size - length);
    feed = end.lastIndexOf(10);
  }
  const rest = end.subarray(feed + 1);
  if (!rest.length) return size;
  if (parsed(rest.toString()) === undefined) {
    await truncate(path, size - rest.length);
    return size - rest.length;
  }
  await file.appendFile("\n");
  return size + 1;
}
