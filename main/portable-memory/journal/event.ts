import { cut } from "#shared/cut.ts";
import { isRecord, openRecord, type ReadBy, text, whole } from "#shared/readers.ts";

/** One line of a day's journal. Kinds and further fields that aren't known are ordinary data. */
export type JournalEvent = {
  seq: number;
  ts: number;
  type: string;
  app: string;
  title: string;
  text: string;
  device_mono: number;
  meta?: Record<string, unknown>;
};

export type NewEvent = Omit<JournalEvent, "seq" | "ts">;

/** The least that a line needs to count as an event. */
const readableEvent = openRecord({ seq: whole, text: text(Infinity) });
export type ReadableEvent = ReadBy<typeof readableEvent>;

/** Undefined for a line that is no event. */
export function readEvent(line: string): ReadableEvent | undefined {
  const value = parsed(line);
  return value === undefined ? undefined : readableEvent(value);
}

/** Undefined for a line without a number that can be compared. */
export function seqOf(line: string): number | undefined {
  const value = parsed(line);
  return isRecord(value) ? whole(value["seq"]) : undefined;
}

export function parsed(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}

const MOST_TEXT_BYTES = 32_768;
/** Titles come from outside, too, and a line that gets too long would make its whole day unreadable. */
const MOST_NAME = 1000;

export const shortName = (name: string): string => cut(name, MOST_NAME);

/** Cut between two characters. `bytes` is the length before. */
export function truncateText(text: string): { text: string; truncated: boolean; bytes: number } {
  // Each unit has at most three bytes, so most texts needn't be measured twice.
  const bytes = Buffer.byteLength(text);
  if (bytes <= MOST_TEXT_BYTES) return { text, truncated: false, bytes };
  const encoded = Buffer.from(text.slice(0, MOST_TEXT_BYTES + 1));
  let end = MOST_TEXT_BYTES;
  while (end > 0 && (encoded[end]! & 0xc0) === 0x80) end--;
  return { text: encoded.toString("utf8", 0, end), truncated: true, bytes };
}
