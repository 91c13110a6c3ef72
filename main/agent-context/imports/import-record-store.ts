import { createReadStream } from "node:fs";
import { type FileHandle, mkdir, open, readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { rename } from "#platform/rename.ts";
import type { Log } from "#platform/shell.ts";
import { readJson } from "#shared/readers.ts";
import { createSiblingTemporaryPath, removeTemporaryFile, writeJsonAtomic } from "../../files/atomic-file.ts";
import { decodePlanLine, decodeUnchangedLine, type PlanEntry } from "../device-api/import-plan.ts";
import { importRecord, type ImportRecord } from "./import-record.ts";

export type UnchangedEntry = NonNullable<ReturnType<typeof decodeUnchangedLine>>;
/** A file of a plan, with its place there. */
export type PlannedFile = PlanEntry & { index: number };
export type Written = { total: number; bytes: number; offsets: number[] };

export const CHUNK = 500;
const BUFFER = 64 * 1024;

/** Writes the lines of a plan. They take the old ones' place only when all of them are there. */
class LineWriter {
  readonly #path: string;
  readonly #temporary: string;
  readonly #file: FileHandle;
  readonly #offsets: number[] = [];
  #pending: string[] = [];
  #length = 0;
  #position = 0;
  #total = 0;
  #bytes = 0;

  constructor(path: string, temporary: string, file: FileHandle) {
    this.#path = path;
    this.#temporary = temporary;
    this.#file = file;
  }

  async append(entry: UnchangedEntry | PlanEntry): Promise<void> {
    if (this.#total % CHUNK === 0) this.#offsets.push(this.#position);
    const line = `${JSON.stringify(entry)}\n`;
    const length = Buffer.byteLength(line);
    this.#pending.push(line);
    this.#length += length;
    this.#position += length;
    this.#total++;
    this.#bytes += entry.size;
    if (this.#length >= BUFFER) await this.#flush();
  }

  async close(): Promise<Written> {
    try {
      await this.#flush();
      await this.#file.sync();
      await this.#file.close();
      await rename(this.#temporary, this.#path);
    } catch (error) {
      await this.abort();
      throw error;
    }
    return { total: this.#total, bytes: this.#bytes, offsets: this.#offsets };
  }

  async abort(): Promise<void> {
    await this.#file.close().catch(() => {});
    await removeTemporaryFile(this.#temporary);
  }

  async #flush(): Promise<void> {
    const text = this.#pending.join("");
    this.#pending = [];
    this.#length = 0;
    if (text) await this.#file.writeFile(text);
  }
}

/** The imports of this computer, each in a folder of its own. Plans can be long and are only ever read in parts. */
export class ImportRecordStore {
  readonly #root: string;
  readonly #log: Log;

  constructor(dir: string, log: Log) {
    this.#root = join(dir, "imports");
    this.#log = log;
  }

  async list(): Promise<ImportRecord[]> {
    const found: ImportRecord[] = [];
    const names = await readdir(this.#root).catch((error: NodeJS.ErrnoException) => {
      if (error.code === "ENOENT") return [];
      throw error;
    });
    for (const name of names) {
      const json = await readFile(this.#file(name, "record.json"), "utf8").catch(() => "");
      const read = readJson(json, importRecord);
      if (read?.importId === name) found.push(read);
      else this.#log("warning", "[agent-context] an import record can't be read and is left alone");
    }
    return found;
  }

  async save(record: ImportRecord): Promise<void> {
    await writeJsonAtomic(this.#file(record.importId, "record.json"), record);
  }

  async remove(importId: string): Promise<void> {
    await rm(join(this.#root, importId), { recursive: true, force: true, maxRetries: 5 });
  }

  createPlanWriter = (importId: string): Promise<LineWriter> => this.#writer(importId, "plan.jsonl");
  createUnchangedWriter = (importId: string): Promise<LineWriter> => this.#writer(importId, "unchanged.jsonl");

  /** The files whose place lies in [start, end), in their order. */
  async *readPlan(
    importId: string,
    chunkOffsets: readonly number[],
    start: number,
    end: number,
  ): AsyncGenerator<PlannedFile> {
    if (end <= start) return;
    const chunk = Math.floor(start / CHUNK);
    const from = chunkOffsets[chunk];
    if (from === undefined) return;
    const to = chunkOffsets[Math.ceil(end / CHUNK)];
    let index = chunk * CHUNK - 1;
    const range = { start: from, ...(to !== undefined && { end: to - 1 }) };
    for await (const line of this.#lines(importId, "plan.jsonl", range)) {
      index++;
      if (index >= end) return;
      const entry = index >= start ? decodePlanLine(line) : undefined;
      if (entry) yield { ...entry, index };
    }
  }

  async *readUnchanged(importId: string): AsyncGenerator<UnchangedEntry> {
    for await (const line of this.#lines(importId, "unchanged.jsonl")) {
      const entry = decodeUnchangedLine(line);
      if (entry) yield entry;
    }
  }

  async #writer(importId: string, name: string): Promise<LineWriter> {
    const path = this.#file(importId, name);
    await mkdir(join(this.#root, importId), { recursive: true, mode: 0o700 });
    const temporary = createSiblingTemporaryPath(path);
    return new LineWriter(path, temporary, await open(temporary, "wx", 0o600));
  }

  async *#lines(importId: string, name: string, range: { start?: number; end?: number } = {}): AsyncGenerator<string> {
    let rest = "";
    // Not with readline, which ends lines at characters that a file's name may have.
    for await (const piece of createReadStream(this.#file(importId, name), { encoding: "utf8", ...range })) {
      const lines = (rest + (piece as string)).split("\n");
      rest = lines.pop() ?? "";
      yield* lines;
    }
  }

  #file(importId: string, name: string): string {
    return join(this.#root, importId, name);
  }
}
