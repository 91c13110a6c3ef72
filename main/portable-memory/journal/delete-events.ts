import { open, readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { removeFile } from "#platform/remove-file.ts";
import { rename } from "#platform/rename.ts";
import { seqOf } from "./event.ts";
import { noteDeletedDay, persistSeqHighWater } from "./identity.ts";
import { dayPaths, privateFolder } from "./places.ts";
import { rawLines, readLastSeq } from "./read-journal.ts";

const BATCH_BYTES = 1_048_576;
/** Damaged lines may be longer than any event, and must not keep somebody from deleting the others. */
const LONGEST_DAMAGED = 256 * 1_048_576;
const LINE_FEED = Buffer.from("\n");

/** Deletes a file with what is left of writing it, when that was broken off: it has the same words. */
async function removeWithUnfinished(path: string): Promise<void> {
  await removeFile(path);
  const beside = await readdir(dirname(path)).catch(() => []);
  for (const name of beside) if (name.startsWith(`${basename(path)}.`)) await removeFile(join(dirname(path), name));
}

/**
 * Takes events out of a day, and answers how many. Only for whoever is the journal's writer, between two appends. A line
 * that can't be read stays: nobody knows whose it is.
 */
export async function deleteDayEvents(accountFolder: string, date: string, seqs: readonly unknown[]): Promise<number> {
  const targets = new Set(seqs.filter((seq): seq is number => Number.isInteger(seq) && (seq as number) > 0));
  const paths = dayPaths(accountFolder, date);
  if (!targets.size || !paths) return 0;
  const lastSeq = await readLastSeq(accountFolder);
  await privateFolder(dirname(paths.journal));
  const rest = `${paths.journal}.tmp`;
  const file = await open(rest, "w", 0o600);
  let removed = 0;
  try {
    try {
      let batch: Buffer[] = [];
      let length = 0;
      const write = async () => {
        await file.appendFile(Buffer.concat(batch));
        batch = [];
        length = 0;
      };
      for await (const line of rawLines(paths.journal, LONGEST_DAMAGED)) {
        const seq = seqOf(line.toString());
        if (seq !== undefined && targets.has(seq)) {
          removed++;
          continue;
        }
        batch.push(line, LINE_FEED);
        length += line.length;
        if (length > BATCH_BYTES) await write();
      }
      if (!removed) return 0;
      await write();
      await file.sync();
    } finally {
      await file.close();
    }
    await persistSeqHighWater(accountFolder, lastSeq);
    await removeWithUnfinished(paths.export);
    await rename(rest, paths.journal);
    return removed;
  } finally {
    await removeFile(rest);
  }
}

/** Deletes a day with its readable form, and answers how many lines it had. */
export async function deleteDayFile(accountFolder: string, date: string): Promise<number> {
  const paths = dayPaths(accountFolder, date);
  if (!paths) return 0;
  let lines = 0;
  for await (const line of rawLines(paths.journal, LONGEST_DAMAGED)) if (line.toString().trim()) lines++;
  const lastSeq = await readLastSeq(accountFolder);
  if (lastSeq > 0) await persistSeqHighWater(accountFolder, lastSeq);
  await noteDeletedDay(accountFolder, date);
  await removeWithUnfinished(paths.export);
  await removeWithUnfinished(paths.journal);
  return lines;
}
