import type { MediaItem } from "#shared/media-item.ts";

/** A day or month of this computer's time zone as one number: 20240605, or 20240600 for the month. 0 is without a date. */
export type Day = number;

/** Seconds since 1970; 0 or less means that nobody knows. */
export const captureTime = ({ taken_at, created_at }: Pick<MediaItem, "taken_at" | "created_at">): number =>
  taken_at || created_at || 0;

export function dayAt(seconds: number): Day {
  const date = new Date(seconds * 1000);
  const day = date.getFullYear() * 10_000 + (date.getMonth() + 1) * 100 + date.getDate();
  return seconds > 0 && day ? day : 0;
}

/** "2024-06-05", as devices name their days. */
export function dayNamed(name: string): Day | undefined {
  const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)$/.exec(name) ?? [];
  return day === undefined ? undefined : Number(year) * 10_000 + Number(month) * 100 + Number(day);
}

export const monthOf = (day: Day): Day => day - (day % 100);
export const partsOf = (day: Day) => ({ y: Math.floor(day / 10_000), m: Math.floor(day / 100) % 100, d: day % 100 });

/** "2024-6-5" for a day, "2024-6" for a month, "other" for what has no date. */
export function groupKey(day: Day): string {
  const { y, m, d } = partsOf(day);
  if (day === 0) return "other";
  return d ? `${y}-${m}-${d}` : `${y}-${m}`;
}

/** "2024-06": sorts as time does. */
export function monthKey(day: Day): string {
  const { y, m } = partsOf(day);
  return day ? `${String(y).padStart(4, "0")}-${String(m).padStart(2, "0")}` : "";
}

/** By their time, the newest first; of the same time by their path, so that no list ever changes by itself. */
export const compareMediaItemDesc = (a: MediaItem, b: MediaItem): number =>
  captureTime(b) - captureTime(a) || (a.path < b.path ? -1 : Number(a.path > b.path));
