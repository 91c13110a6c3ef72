import { t } from "#src/i18n/schedule.ts";
import { dateText } from "../../formats.ts";
import { formatInstantInZone } from "../zones.ts";
import {
  cronRunVerdict,
  extractCronResponseSnippet,
  parseCronRunStatusTrailer,
  RESULT_BODY_MAX_CHARS,
  taskRunResultBody,
} from "./run-document.ts";
import type { CronRunCard, CronRunOutput } from "./run-records.ts";

export type TaskRunPresentation = {
  status: "success" | "failed" | "executed" | "skipped";
  error?: string;
  /** The reason is in the agent's own words. */
  errorFromAgent?: true;
  deliveryFailed: boolean;
  /** Markdown; empty when the run has produced nothing. */
  body: string;
};

/** What came of a run. One that couldn't be delivered is done all the same. */
export function taskRunPresentation({
  content,
  card,
  name,
}: {
  content: string;
  card?: CronRunCard | null | undefined;
  /** The task's. */
  name?: string;
}): TaskRunPresentation {
  const { verdict, error: told } = cronRunVerdict(content, name);
  const trailer = parseCronRunStatusTrailer(content);
  const isUndelivered =
    card?.status === "delivery_failed" || (card?.delivery ?? []).some(({ status }) => status === "failed");
  let status: TaskRunPresentation["status"];
  if (verdict !== "delivery_failed") status = verdict;
  else status = trailer === null ? "executed" : trailer.status === "ok" ? "success" : "failed";
  if (status === "executed" && (card?.status === "success" || card?.status === "failed")) status = card.status;
  const error = status === "failed" ? (verdict === "delivery_failed" ? trailer?.reason : told) : undefined;
  const snippet = () => {
    const text = status === "failed" ? "" : extractCronResponseSnippet(content, RESULT_BODY_MAX_CHARS);
    return ["(empty)", "[SILENT]"].includes(text) ? "" : text;
  };
  return {
    status,
    ...(error && { error }),
    ...(error && trailer?.status === "failed" && trailer.reason === error && { errorFromAgent: true }),
    deliveryFailed: verdict === "delivery_failed" || isUndelivered,
    body: taskRunResultBody(content) ?? snippet(),
  };
}

type Run = Pick<CronRunOutput, "filename" | "created_at">;

/** The time in a document's name, on the clocks of its device. */
const formatRunFilename = (filename: string): string => {
  const [, date, time] = /^(\d{4}-\d\d-\d\d)_(\d\d-\d\d-\d\d)/.exec(filename) ?? [];
  return date && time ? `${date} ${time.replaceAll("-", ":")}` : filename;
};

export function formatRunTime({ filename, created_at }: Run, timeZone?: string): string {
  const time = Date.parse(created_at?.trim() ?? "");
  if (Number.isNaN(time)) return formatRunFilename(filename);
  try {
    return dateText(time, {
      year: "numeric",
      month: "2-digit",
      day: "2-digit",
      hour: "2-digit",
      minute: "2-digit",
      second: "2-digit",
      hourCycle: "h23",
      timeZone,
    });
  } catch {
    return formatRunFilename(filename);
  }
}

const DAY = 86_400_000;

/** "7:05", "Yesterday 7:05", "Fri 7:05", "12/1 7:05" */
export function formatShortRunTime(run: Run, timeZone: string, now = Date.now()): string {
  const time = Date.parse(run.created_at?.trim() ?? "");
  if (Number.isNaN(time)) return formatRunTime(run, timeZone);
  const [date, clock] = formatInstantInZone(time, timeZone).split(" ") as [string, string];
  const day = Date.parse(date);
  const back = Math.round((Date.parse(formatInstantInZone(now, timeZone).slice(0, 10)) - day) / DAY);
  const text = clock.replace(/^0/, "");
  if (back === 0) return text;
  if (back === 1) return `${t("schedule:history.yesterday")} ${text}`;
  const format = (options: Intl.DateTimeFormatOptions) => dateText(day, { ...options, timeZone: "UTC" });
  if (back >= 2 && back <= 6) return `${format({ weekday: "short" })} ${text}`;
  return `${format({ month: "numeric", day: "numeric" })} ${text}`;
}
