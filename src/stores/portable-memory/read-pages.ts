import type { MemoryActivity, MemoryRecord } from "#shared/bridge/memory-calls.ts";
import { desktop } from "#src/utils/desktop.ts";
import { pause } from "#src/utils/pause.ts";

export type Page<Item> = {
  items: Item[];
  nextCursor: number | null;
  version: string;
  total?: number;
  /** All that were used on that day, whatever is on this page. */
  apps?: string[];
};
type Query = Record<string, unknown>;
type Read<Item> = (query: Query) => Promise<Page<Item>>;
export type Place = { cursor: number; version: string } | undefined;

const SEGMENT_PAGE = 30;
/** Who wants more is on the way to another part of the day. */
const LATER_SEGMENT_PAGE = 100;
const SEGMENT_RECORD_PAGE = 20;

/** Whether a day has changed since it was read; what is in it has the same numbers as before. */
export const hasChanged = (error: unknown): boolean =>
  error instanceof Error && error.message.includes("source-changed");

/** A day can't be read while something is taken out of it, or while it is just written to. Both pass. */
const AGAIN_AFTER = [100, 300, 1000, 3000];
async function readNewest<Item>(read: Read<Item>, query: Query): Promise<Page<Item>> {
  for (const wait of AGAIN_AFTER) {
    try {
      return await read(query);
    } catch (error) {
      if (!hasChanged(error)) throw error;
      await pause(wait);
    }
  }
  return read(query);
}

/** Goes on where a list was, also when the day has grown since. */
export async function readPaged<Item>(read: Read<Item>, query: Query, place: Place): Promise<Page<Item>> {
  if (!place) return readNewest(read, query);
  try {
    return await read({ ...query, ...place });
  } catch (error) {
    if (!hasChanged(error)) throw error;
    const { version } = await readNewest(read, { ...query, limit: 1 });
    return read({ ...query, cursor: place.cursor, version });
  }
}

const unavailable = () => Promise.reject(new Error("unavailable"));
const memory = () => desktop()?.portableMemory;

/** Stays in one program, the newest first. */
export const readActivityPage = (
  date: string,
  place?: Place,
  app?: string,
  limit = place ? LATER_SEGMENT_PAGE : SEGMENT_PAGE,
) => readPaged<MemoryActivity>(memory()?.getActivityPage ?? unavailable, { date, limit, ...(app && { app }) }, place);

/** What was done in one of them. */
export const readRecordPage = (
  date: string,
  range: { from: number; to: number },
  place?: Place,
  limit = SEGMENT_RECORD_PAGE,
) => readPaged<MemoryRecord>(memory()?.getRecordPage ?? unavailable, { date, limit, range }, place);

const FALLBACK_DAYS = 30;

export async function readRecordDays(): Promise<string[]> {
  try {
    return (await memory()?.listRecordDays?.()) ?? fallbackDays();
  } catch {
    return fallbackDays();
  }
}

function fallbackDays(): string[] {
  return Array.from({ length: FALLBACK_DAYS }, (_, at) => {
    const day = new Date();
    day.setDate(day.getDate() - at);
    return dayText(day);
  });
}

/** The local calendar day, as "2024-05-01". */
export const dayText = (day: Date): string =>
  [day.getFullYear(), day.getMonth() + 1, day.getDate()].map((part) => String(part).padStart(2, "0")).join("-");

export const todayText = (): string => dayText(new Date());

type Group = { id: number; lastId: number; sourceCount: number };
const ATTEMPTS = 3;

/**
 * Deletes a stay, or one record of it. The day may grow meanwhile; if what is deleted has itself changed, nothing is.
 * Answers "changed" then.
 */
export async function deleteFromDay(
  date: string,
  group: Group,
  owner: string,
  exclude: boolean,
): Promise<"done" | "changed"> {
  const { id, lastId, sourceCount } = group;
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const version = await versionWith(date, group);
    if (!version) return "changed";
    try {
      const query = { date, recordId: id, toRecordId: lastId, version, sourceCount };
      await (memory()?.deleteRecordGroup?.(owner, query, exclude) ?? unavailable());
      return "done";
    } catch (error) {
      if (!hasChanged(error)) throw error;
    }
  }
  return "changed";
}

/** The day's version in which all of it is still as it was shown. */
async function versionWith(date: string, { id, lastId, sourceCount }: Group): Promise<string | undefined> {
  let place: Place;
  let count = 0;
  for (;;) {
    const page: Page<MemoryRecord> = await readRecordPage(date, { from: id, to: lastId }, place, 200);
    if (place && page.version !== place.version) return undefined;
    count += page.items.reduce((all, { sourceCount: own }) => all + own, 0);
    if (page.nextCursor === null) return count === sourceCount ? page.version : undefined;
    place = { cursor: page.nextCursor, version: page.version };
  }
}
