import {
  anything,
  count,
  filledText,
  isRecord,
  list,
  mapped,
  nullable,
  optional,
  or,
  readJson,
  record,
  text,
  type Reader,
} from "#shared/readers.ts";
import { openBlock } from "./fenced-blocks.ts";

/**
 * Agents write the data of scheduled tasks as fenced blocks into their replies. Here they are read, and kept out
 * of everything that people read.
 */
export type CronAttachment = {
  type: "image" | "video" | "file";
  name: string;
  url: string;
  path: string;
  size?: number;
  mimeType?: string;
};

export type CronSummary = {
  jobId?: string;
  name: string;
  schedule: string;
  prompt: string;
  scheduledAt?: string;
  nextRunAt?: string;
  timezone: string | null;
  source?: "calendar";
  attachments?: CronAttachment[];
};
export type CronFence = { preBody: string; summary: CronSummary; postBody: string };

const MAX_CRON_METADATA_BYTES = 65_536;

const attachment = mapped(
  record({
    path: mapped(text(), (path) => path.trim() || undefined),
    name: optional(filledText()),
    mime: optional(text()),
    size: optional(count),
  }),
  ({ path, name, mime, size }): CronAttachment => {
    const kind = /^(image|video)\//.exec(mime?.toLowerCase() ?? "")?.[1] as "image" | "video" | undefined;
    return {
      type: kind ?? "file",
      name: name ?? path.slice(path.lastIndexOf("/") + 1),
      url: "",
      path,
      ...(size !== undefined && { size }),
      ...(mime !== undefined && { mimeType: mime }),
    };
  },
);
const attachments = mapped(list(attachment, 100), (files) => (files.length ? files : undefined));

const summary = mapped(
  record({
    job_id: optional(mapped(text(), (id) => id.trim() || undefined)),
    name: filledText(),
    schedule: or(text(), ""),
    prompt: or(text(), ""),
    scheduled_at: optional(text()),
    next_run_at: optional(text()),
    timezone: or(nullable(text()), null),
    source: optional(text()),
    attachments: optional(attachments),
  }),
  (read): CronSummary => ({
    ...(read.job_id && { jobId: read.job_id }),
    name: read.name,
    schedule: read.schedule,
    prompt: read.prompt,
    ...(read.scheduled_at && { scheduledAt: read.scheduled_at }),
    ...(read.next_run_at && { nextRunAt: read.next_run_at }),
    timezone: read.timezone,
    ...(read.source === "calendar" && { source: "calendar" as const }),
    ...(read.attachments && { attachments: read.attachments }),
  }),
);

const OPTIONAL_FIELDS: Record<string, Reader<unknown>> = {
  prompt: text(),
  source: text(),
  scheduled_at: text(),
  next_run_at: text(),
  timezone: nullable(text()),
  attachments: list(anything),
};

/** A field that is there must have its type; else the object is something else that looks alike. */
function hasSafeOptionalMetadataFields(value: Record<string, unknown>): boolean {
  return Object.entries(OPTIONAL_FIELDS).every(
    ([name, reader]) => !Object.hasOwn(value, name) || reader(value[name]) !== undefined,
  );
}

const isCronSummaryMetadata = (value: unknown): boolean => isRecord(value) && hasSafeOptionalMetadataFields(value);

/** The older blocks have no label of their own and are told by their content. */
function isCronMetadata(value: unknown): boolean {
  if (!isRecord(value) || !hasSafeOptionalMetadataFields(value)) return false;
  const filled = filledText();
  return (
    [value["job_id"], value["name"], value["schedule"]].every((field) => filled(field) !== undefined) &&
    [value["scheduled_at"], value["next_run_at"], value["last_run_result"], value["repeat"]].some(Boolean)
  );
}

type Kind = { fence: RegExp; isMetadata: (value: unknown) => boolean };

// The body is JSON, so only a fence on a new line can end it.
const kind = (label: string, isMetadata: Kind["isMetadata"]): Kind => ({
  fence: new RegExp(`(?:^|\\n)[ \\t]*\`\`\`${label}(?![\\w-])([^]*?)\\n[ \\t]*\`\`\``, "g"),
  isMetadata,
});
const SUMMARY = kind("cron-summary", isCronSummaryMetadata);
const OLDER = [kind("cron", isCronMetadata), kind("json", isCronMetadata)];

// Some models write their tool calls into the text, right behind the block.
const TOOL_CALLS =
  "(?:\\s*<(?<bar>[|｜])DSML\\k<bar>(?<tag>\\w+)[^>]*>(?:[^]*?</\\k<bar>DSML\\k<bar>\\k<tag>>|[^]*$))+";
const LEADING_TOOL_CALLS = new RegExp(`^${TOOL_CALLS}`);
const SUMMARY_WITH_TOOL_CALLS = new RegExp(`${SUMMARY.fence.source}(?:${TOOL_CALLS})?`, "g");

function readMetadata(json: string, isMetadata: (value: unknown) => boolean): CronSummary | undefined {
  if (json.length > MAX_CRON_METADATA_BYTES) return undefined;
  return readJson(json, (value) => (isMetadata(value) ? summary(value) : undefined));
}

export function parseCronFence(content: string): CronFence | null {
  for (const { fence, isMetadata } of [SUMMARY, ...OLDER]) {
    const [match] = content.matchAll(fence);
    if (!match) continue;
    const read = readMetadata(match[1]!, isMetadata);
    if (!read) return null;
    return {
      preBody: stripCronSummaryFence(content.slice(0, match.index)).trim(),
      summary: read,
      postBody: stripCronSummaryFence(content.slice(match.index + match[0].length))
        .replace(LEADING_TOOL_CALLS, "")
        .trim(),
    };
  }
  return parseRawCronMetadata(content);
}

/** Each scheduled task that a reply speaks of, once, and whether the reply begins with them. */
export function cronSummaries(content: string): { summaries: CronSummary[]; isHead: boolean } {
  for (const { fence, isMetadata } of [SUMMARY, ...OLDER]) {
    const blocks = [...content.matchAll(fence)];
    if (blocks.length === 0) continue;
    const read = blocks.flatMap(([, json]) => readMetadata(json!, isMetadata) ?? []);
    const each = new Map(read.map((one) => [one.jobId ?? JSON.stringify(one), one]));
    return { summaries: [...each.values()], isHead: content.slice(0, blocks[0]!.index).trim() === "" };
  }
  const alone = parseRawCronMetadata(content);
  return { summaries: alone ? [alone.summary] : [], isHead: true };
}

/** A message that is nothing but the data. */
function parseRawCronMetadata(content: string): CronFence | null {
  const json = content.trim();
  const read = json.startsWith("{") && json.endsWith("}") ? readMetadata(json, isCronMetadata) : undefined;
  return read ? { preBody: "", summary: read, postBody: "" } : null;
}

/** The text without the blocks, also without one that was cut off before its end. */
export function stripCronSummaryFence(content: string): string {
  if (!content.includes("```cron")) return content;
  let rest = content.replace(SUMMARY_WITH_TOOL_CALLS, "\n");
  for (const { fence, isMetadata } of OLDER) {
    rest = rest.replace(fence, (block, json) => (readMetadata(json, isMetadata) ? "\n" : block));
  }
  const [open] = /(?:^|\n)[ \t]*```cron-summary/.exec(rest) ?? [];
  if (open === undefined) return rest;
  const start = rest.indexOf(open);
  const end = openBlock(rest, "cron-summary", start)?.end ?? rest.length;
  return `${rest.slice(0, start)}\n${rest.slice(end).trimStart()}`;
}
