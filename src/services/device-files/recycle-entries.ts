import { filledText, finite, flag, isRecord, openRecord, optional, or, text, type ReadBy } from "#shared/readers.ts";
import type { RecyclePage } from "#src/services/local-server/domains/recycle.ts";
import { dirnameTaskPath, pathName } from "#src/utils/device-files/paths.ts";
import { momentText } from "#src/utils/moment-text.ts";

const fields = openRecord({
  original_path: or(text(8192), ""),
  filename: or(text(1024), ""),
  is_dir: or(flag, false),
  file_type: or(finite, 10),
  size: or(finite, 0),
  deleted_at: or(finite, 0),
  thumbnail_url: optional(filledText(8192)),
});

/** Something that was deleted and can still be taken back. */
export type RecycleEntry = ReadBy<typeof fields> & { id: number | string };

export const recycleEntries = ({ items }: RecyclePage): RecycleEntry[] =>
  items.flatMap((item) => {
    const read = fields(item);
    return read ? [{ ...read, id: item.id, filename: read.filename || pathName(read.original_path) }] : [];
  });

export type RestoreSummary = { restored: number; renamed: number; skipped: number };

/** How the device has answered: those that came back under another name are among the restored ones. */
export function summarizeRestore(answer: unknown, asked: number): RestoreSummary {
  const told = isRecord(answer) ? answer : {};
  const count = (name: string) => finite(told[name]);
  const skipped = count("skipped") ?? 0;
  return { restored: count("restored") ?? asked - skipped, renamed: count("renamed") ?? 0, skipped };
}

export const restoredParentDir = ({ original_path: path }: RecycleEntry): string => dirnameTaskPath(path);

export const formatRecycleDate = (seconds: number): string => (seconds > 0 ? momentText(seconds * 1000) : "");
