import { FileType } from "#shared/device-files.ts";
import type { MediaItem } from "#shared/media-item.ts";
import { finite, isRecord, optional, record, text, filledText } from "#shared/readers.ts";
import { captureTime, type Day, dayAt, dayNamed, monthKey, partsOf } from "./capture-time.ts";
import type { DayRun } from "./day-runs.ts";
import { titleOf } from "./photo-dates.ts";

export type MonthBucket = { key: string; title: string; count: number; cover?: MediaItem | undefined };
export type YearSummary = {
  year: string;
  count: number;
  latestMonthKey: string;
  latestMonthTitle: string;
  cover?: MediaItem | undefined;
};

const MEDIA: readonly number[] = [FileType.Image, FileType.Video, FileType.Audio];
const number = (value: unknown): number => finite(value) ?? 0;
const amount = (value: unknown): number => Math.max(number(value), 0);
const row = record({
  path: filledText(8192),
  name: filledText(1024),
  uni_key: optional(filledText(512)),
  thumbnail_url: optional(filledText(8192)),
  width: optional(finite),
  height: optional(finite),
  duration: optional(finite),
});

/** A row of the device's file index. Its only time is that of the capture. */
export function indexCoverToMediaItem(value: unknown): MediaItem | undefined {
  const read = row(value);
  if (!read || !isRecord(value) || !MEDIA.includes(value["file_type"] as number)) return undefined;
  const { path, name, uni_key, thumbnail_url, ...extensions } = read;
  const taken = number(value["created_at"]);
  return {
    path,
    ...(uni_key && { uni_key }),
    filename: name,
    file_type: value["file_type"] as number,
    size: number(value["size"]),
    created_at: taken,
    updated_at: taken,
    taken_at: taken,
    ...(thumbnail_url && { thumbnail_url }),
    thumbnail_ready: true,
    extensions,
    source: "user",
  };
}

type IndexDay = { day: Day; count: number; cover: unknown };

/** The days that the device's index counts, the newest first. */
export function indexDays(buckets: readonly Record<string, unknown>[]): IndexDay[] {
  const days = buckets.flatMap((bucket) => {
    const day = dayNamed(text()(bucket["time_bucket"]) ?? "");
    const count = amount(bucket["count"]);
    return day && count ? [{ day, count, cover: bucket["cover"] }] : [];
  });
  return days.toSorted((a, b) => b.day - a.day);
}

/** Months with the cover of their latest day, the newest first. */
export function monthBuckets(days: readonly IndexDay[]): MonthBucket[] {
  const months = new Map<string, MonthBucket>();
  for (const { day, count, cover } of days) {
    const key = monthKey(day);
    const month = months.get(key) ?? { key, title: key, count: 0 };
    months.set(key, { ...month, count: month.count + count, cover: month.cover ?? indexCoverToMediaItem(cover) });
  }
  return [...months.values()];
}

/** One summary for each year, from what the device has counted, or from what is loaded. */
export function buildTimelineYearSummaries(months: readonly MonthBucket[], items: readonly MediaItem[]): YearSummary[] {
  type Year = { count: number; month: number; bucket?: { month: number; cover: MediaItem }; item?: MediaItem };
  const years = new Map<number, Year>();
  const yearOf = (y: number) => {
    const year = years.get(y) ?? { count: 0, month: 0 };
    years.set(y, year);
    return year;
  };
  for (const { key, count, cover } of months) {
    const [, y, m] = (/^(\d{4})-(\d{1,2})$/.exec(key) ?? []).map(Number);
    if (y === undefined || !m || m > 12) continue;
    const year = yearOf(y);
    year.count += amount(count);
    year.month = Math.max(year.month, m);
    if (cover && m > (year.bucket?.month ?? 0)) year.bucket = { month: m, cover };
  }
  for (const item of items) {
    const { y, m } = partsOf(dayAt(captureTime(item)));
    if (!y) continue;
    const year = yearOf(y);
    if (!months.length) {
      year.count += 1;
      year.month = Math.max(year.month, m);
    }
    if (!year.item || captureTime(item) > captureTime(year.item)) year.item = item;
  }
  return [...years]
    .filter(([, { count }]) => count > 0)
    .toSorted(([a], [b]) => b - a)
    .map(([y, { count, month, bucket, item }]) => {
      const latest = y * 10_000 + month * 100;
      const isBucketNewer = bucket && (!item || bucket.month >= partsOf(dayAt(captureTime(item))).m);
      return {
        year: String(y),
        count,
        latestMonthKey: monthKey(latest),
        latestMonthTitle: titleOf(latest),
        cover: isBucketNewer ? bucket.cover : item,
      };
    });
}

export const dayRunsOf = (days: readonly IndexDay[]): DayRun[] => days.map(({ day, count }) => ({ day, count }));
