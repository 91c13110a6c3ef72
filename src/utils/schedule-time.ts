/** Times of scheduled tasks as texts in the zone that they are planned in. */
const MINUTE = 60_000;

/** How far the zone is ahead of UTC at that instant, in minutes; a zone that nobody knows counts as the computer's. */
function offsetAt(utcMs: number, timezone: string | undefined): number {
  try {
    const format = new Intl.DateTimeFormat("en-US", { timeZone: timezone, timeZoneName: "longOffset" });
    const name = format.formatToParts(utcMs).find(({ type }) => type === "timeZoneName")?.value ?? "";
    const [, sign, hours, minutes] = /([+-])(\d+):(\d+)/.exec(name) ?? [];
    return (Number(hours ?? 0) * 60 + Number(minutes ?? 0)) * (sign === "-" ? -1 : 1);
  } catch {
    return -new Date(utcMs).getTimezoneOffset();
  }
}

/** "UTC+8", "UTC-3:30" */
export function formatUtcOffset(minutes: number): string {
  const [hours, rest] = [Math.floor(Math.abs(minutes) / 60), Math.abs(minutes) % 60];
  return `UTC${minutes < 0 ? "-" : "+"}${hours}${rest ? `:${String(rest).padStart(2, "0")}` : ""}`;
}

type Options = { seconds?: boolean; withZone?: boolean };

export function formatInstantInZone(utcMs: number, timezone?: string, { seconds, withZone }: Options = {}): string {
  const offset = offsetAt(utcMs, timezone);
  const text = new Date(utcMs + offset * MINUTE).toISOString().replace("T", " ");
  return (withZone ? `（${formatUtcOffset(offset)}）` : "") + text.slice(0, seconds ? 19 : 16);
}

/** The zone that schedules are shown in. The device's own isn't known to the pages yet, so it is the computer's. */
export const deviceTimezone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone;
