import { open } from "node:fs/promises";
import { isRecord } from "#shared/readers.ts";
import { parsed } from "../journal/event.ts";
import { dayOf, dayPaths } from "../journal/places.ts";

const OBSERVED_SCAN_DAYS = 14;
const MOST_BYTES = 1_048_576;
const MOST_NAME = 256;
export const CATALOG_CAP = 500;

/** The end of a file, from its first whole line on. */
async function endOf(path: string): Promise<string> {
  await using file = await open(path, "r");
  const { size } = await file.stat();
  const from = Math.max(0, size - MOST_BYTES);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(size - from), 0, size - from, from);
  const text = buffer.toString("utf8", 0, bytesRead);
  if (!from) return text;
  const feed = text.indexOf("\n");
  return feed < 0 ? "" : text.slice(feed + 1);
}

/** Programs that the journal has seen lately, with the last time of each. */
export async function observedApps(accountFolder: string, now = Date.now()): Promise<Map<string, number>> {
  const seen = new Map<string, number>();
  for (let back = 0; back < OBSERVED_SCAN_DAYS; back++) {
    const day = new Date(now);
    day.setDate(day.getDate() - back);
    const paths = dayPaths(accountFolder, dayOf(day.getTime()));
    const text = paths ? await endOf(paths.journal).catch(() => "") : "";
    for (const line of text.split("\n")) {
      const event = line.trim() ? parsed(line) : undefined;
      if (!isRecord(event) || typeof event["app"] !== "string" || !event["app"].trim()) continue;
      const app = event["app"].slice(0, MOST_NAME);
      const time = typeof event["ts"] === "number" ? event["ts"] : 0;
      if (!seen.has(app) && seen.size >= CATALOG_CAP) {
        const [oldest, at] = [...seen].reduce((least, one) => (one[1] < least[1] ? one : least));
        if (time <= at) continue;
        seen.delete(oldest);
      }
      seen.set(app, Math.max(time, seen.get(app) ?? 0));
    }
  }
  return seen;
}
