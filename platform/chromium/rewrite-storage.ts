import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { removeFileSync } from "../remove-file.ts";
import { renameSync } from "../rename.ts";
import { Cursor, entriesIn, logOf, number, recordsIn, text } from "./level-files.ts";

const ORDER = "leveldb.BytewiseComparator";
const RECORD_BYTES = 1 << 20;
/** A browser whose host was killed still ends for a moment. */
const PATIENCE_MS = 3000;

const fileOf = (at: number, kind: string) => `${String(at).padStart(6, "0")}.${kind}`;
const manifestOf = (at: number) => `MANIFEST-${String(at).padStart(6, "0")}`;

/** What of the folder counts. */
function standing(folder: string) {
  const tables = new Set<number>();
  const known = { log: 0, logBefore: 0, next: 0, last: 0 };
  const manifest = readFileSync(join(folder, "CURRENT"), "utf8").trim();
  for (const edit of recordsIn(readFileSync(join(folder, manifest)))) {
    for (const from = new Cursor(edit); !from.isAtEnd;) {
      const kind = from.number();
      if (kind === 1) {
        if (from.text().toString() !== ORDER) throw new Error("the database has an order of its own");
      } else if (kind === 2) known.log = from.number();
      else if (kind === 3) known.next = from.number();
      else if (kind === 4) known.last = from.number();
      else if (kind === 9) known.logBefore = from.number();
      else if (kind === 5) {
        from.number();
        from.text();
      } else if (kind === 6) {
        from.number();
        tables.delete(from.number());
      } else if (kind === 7) {
        from.number();
        tables.add(from.number());
        from.number();
        from.text();
        from.text();
      } else throw new Error("the database is of an unknown kind");
    }
  }
  const logs = readdirSync(folder)
    .filter((name) => /^\d+\.log$/.test(name))
    .map((name) => Number.parseInt(name, 10))
    .filter((log) => log >= known.log || (log === known.logBefore && log !== 0));
  return { tables, logs, ...known };
}

/**
 * Writes all that a closed LevelDB database holds into new files and deletes the old ones, so that nothing that was deleted
 * can be read any more. One that somebody has open is left alone.
 */
export function rewriteStorage(folder: string, patienceMs = PATIENCE_MS): void {
  // SQLite takes a part of the same lock that whoever opens the database takes whole, on every system.
  const lock = new DatabaseSync(join(folder, "LOCK"), { timeout: patienceMs });
  try {
    lock.exec("PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE");
    rewrite(folder);
  } finally {
    lock.close();
  }
}

/** Until the one name in "CURRENT" changes, the old files count. */
function rewrite(folder: string): void {
  const { tables, logs, next, last } = standing(folder);
  const newest = new Map<string, { version: number; value: Buffer | undefined }>();
  let version = last;
  const take = (key: string, own: number, value: Buffer | undefined) => {
    version = Math.max(version, own);
    if ((newest.get(key)?.version ?? -1) <= own) newest.set(key, { version: own, value });
  };
  for (const table of tables) {
    const path = [fileOf(table, "ldb"), fileOf(table, "sst")].map((name) => join(folder, name)).find(existsSync);
    if (!path) throw new Error("the database lacks a file");
    for (const [key, value] of entriesIn(readFileSync(path))) {
      const own = Number(key.readBigUInt64LE(key.length - 8) >> 8n);
      take(key.toString("latin1", 0, key.length - 8), own, key.at(-8) === 1 ? value : undefined);
    }
  }
  for (const log of logs) {
    for (const record of recordsIn(readFileSync(join(folder, fileOf(log, "log"))))) {
      let own = Number(record.readBigUInt64LE(0));
      for (const from = new Cursor(record, 12); !from.isAtEnd; own++) {
        const isThere = from.take(1)[0] === 1;
        take(from.text().toString("latin1"), own, isThere ? from.text() : undefined);
      }
    }
  }

  const free = Math.max(next, ...logs.map((log) => log + 1));
  const [log, manifest] = [fileOf(free, "log"), manifestOf(free + 1)];
  const records: Buffer[] = [];
  let entries: Buffer[] = [];
  const endRecord = () => {
    if (!entries.length) return;
    const head = Buffer.alloc(12);
    head.writeBigUInt64LE(BigInt(version + 1));
    head.writeUInt32LE(entries.length, 8);
    records.push(Buffer.concat([head, ...entries]));
    version += entries.length;
    entries = [];
  };
  let bytes = 0;
  for (const [key, { value }] of newest) {
    if (!value) continue;
    entries.push(Buffer.concat([Buffer.from([1]), text(Buffer.from(key, "latin1")), text(value)]));
    bytes += value.length;
    if (bytes < RECORD_BYTES) continue;
    endRecord();
    bytes = 0;
  }
  endRecord();
  const facts = [
    [2, free],
    [9, 0],
    [3, free + 2],
    [4, version],
  ]
    .flat()
    .map(number);
  const edit = Buffer.concat([number(1), text(Buffer.from(ORDER)), ...facts]);
  // Each gets its name when it is whole: a browser would go on writing behind half a log, and never find that again.
  const write = (name: string, bytes: Buffer | string) => {
    const unfinished = join(folder, fileOf(free, "dbtmp"));
    writeFileSync(unfinished, bytes, { flush: true });
    renameSync(unfinished, join(folder, name));
  };
  write(log, logOf(records));
  write(manifest, logOf([edit]));
  write("CURRENT", `${manifest}\n`);
  for (const name of readdirSync(folder))
    if (!["CURRENT", "LOCK", log, manifest].includes(name)) removeFileSync(join(folder, name));
}
