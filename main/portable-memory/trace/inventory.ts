import { createHash } from "node:crypto";
import { createReadStream, statSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { LocalDay } from "../days/export.ts";
import { seqOf } from "../journal/event.ts";
import { DAY_FILE, MONTH_FOLDER } from "../journal/places.ts";
import { isMissing, rawLines } from "../journal/read-journal.ts";
import type { DayEntry, SyncManifest } from "./ledger.ts";

type Days = Readonly<Record<string, DayEntry>>;

/** Whether the file is as it was then, apart from what came after. */
export async function beginsWith(path: string, then: { bytes: number; sha256: string }): Promise<boolean> {
  if (then.bytes === 0) return true;
  const { bytes, sha256 } = await hashFile(path, then.bytes);
  return bytes === then.bytes && sha256 === then.sha256;
}

export async function hashFile(path: string, most = Infinity): Promise<{ bytes: number; sha256: string }> {
  const hash = createHash("sha256");
  let bytes = 0;
  for await (const chunk of createReadStream(path, { end: most - 1 }) as AsyncIterable<Buffer>) {
    hash.update(chunk);
    bytes += chunk.length;
  }
  return { bytes, sha256: hash.digest("hex") };
}

const namesIn = (folder: string): Promise<string[]> =>
  readdir(folder).then(
    (names) => names.toSorted(),
    (error: unknown) => {
      if (isMissing(error)) return [];
      throw error;
    },
  );

/**
 * All days of the journal. One that is as it was the last time isn't read. The files are looked at without letting go:
 * hundreds of them take a millisecond or two, and several times as long with a promise for each.
 */
export async function listLocalDays(journalRoot: string, hint: Days): Promise<LocalDay[]> {
  const months = (await namesIn(journalRoot)).filter((name) => MONTH_FOLDER.test(name));
  const files = await Promise.all(
    months.map(async (monthDir) =>
      (await namesIn(join(journalRoot, monthDir)))
        .filter((name) => DAY_FILE.test(name))
        .map((name) => ({ day: name.slice(0, 10), monthDir, path: join(journalRoot, monthDir, name) })),
    ),
  );
  return Promise.all(
    files.flat().map(async (found): Promise<LocalDay> => {
      const { size: bytes, mtimeMs } = statSync(found.path);
      const known = hint[found.day];
      const read = { ...found, bytes, mtimeMs, hashed: false, sha256: "", lastSeq: 0 };
      if (known?.bytes === bytes && known.mtimeMs === mtimeMs) return read;
      try {
        const hashed = await hashFile(found.path);
        let lastSeq = 0;
        for await (const line of rawLines(found.path)) lastSeq = Math.max(lastSeq, seqOf(line.toString()) ?? 0);
        return { ...read, ...hashed, hashed: true, lastSeq };
      } catch {
        // A damaged day keeps no other from being copied. Whoever copies it reads it again, and says what is wrong.
        return read;
      }
    }),
  );
}

/** Adds the readable form of each day that has one. */
export const attachLocalMds = (days: readonly LocalDay[], exportRoot: string, hint: Days): Promise<LocalDay[]> =>
  Promise.all(
    days.map(async (local) => {
      const path = join(exportRoot, local.monthDir, `${local.day}.md`);
      try {
        const { size: bytes, mtimeMs } = statSync(path);
        const known = hint[local.day];
        const isKnown = known?.mdBytes === bytes && known.mdMtimeMs === mtimeMs;
        const md = isKnown ? { bytes, sha256: "" } : await hashFile(path);
        return { ...local, md: { path, mtimeMs, ...md } };
      } catch (error) {
        if (isMissing(error)) return local;
        throw error;
      }
    }),
  );

/** Days to be copied. What the device has of others stays there, whatever has become of them here. */
export function planUploads(days: readonly LocalDay[], known: Days): LocalDay[] {
  return days.filter((local) => {
    const entry = known[local.day];
    if (!entry || entry.pending) return true;
    const isSame =
      entry.bytes === local.bytes && (local.hashed ? entry.sha256 === local.sha256 : entry.mtimeMs === local.mtimeMs);
    const { md } = local;
    const isOtherMd =
      md !== undefined &&
      (!entry.mdSha256 ||
        (md.sha256 ? md.sha256 !== entry.mdSha256 : md.bytes !== entry.mdBytes || md.mtimeMs !== entry.mdMtimeMs));
    return !isSame || isOtherMd;
  });
}

export function markDaySynced(manifest: SyncManifest, day: LocalDay, now: number): SyncManifest {
  const { bytes, sha256, lastSeq, mtimeMs, md } = day;
  const before = manifest.days[day.day]!;
  const exported = md && { mdSha256: md.sha256, mdBytes: md.bytes, mdMtimeMs: md.mtimeMs };
  const entry = { ...before, pending: false, bytes, sha256, lastSeq, mtimeMs, syncedAt: now, ...exported };
  return { ...manifest, days: { ...manifest.days, [day.day]: entry } };
}
