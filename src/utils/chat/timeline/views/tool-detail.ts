import { cut } from "#shared/cut.ts";
import { plainRecord, readJson } from "#shared/readers.ts";
import { redactConnectorSecretText } from "#src/utils/connectors/redact-secrets.ts";
import { sizeText } from "#src/utils/size-text.ts";
import type { ToolRecord } from "../records.ts";
import { readableData } from "./readable-data.ts";
import type { ToolRow } from "./rows.ts";
import { getToolArgumentPresentation } from "./tool-arguments.ts";
import { isSaidBySummary, PRIVATE_TOOL } from "./tool-label.ts";

/** What the device says of a result, ready to be shown. */
export type ToolDetail = {
  summary: string;
  contentType?: string;
  contentTypeLabel?: "text" | "markdown";
  truncated: boolean;
  /** How large the whole result is. */
  truncatedSize?: string;
};

const EMPTY_FIELD = /"[^"\\]{1,200}":\s*(?:""|null|\[\]|\{\})\s*,?\s*/g;

/** Whether the text, as a tool gives it, holds anything to read. */
function saysSomething(text = ""): boolean {
  const said = (text.length < 2000 ? text.replace(EMPTY_FIELD, "") : text).trim();
  return said !== "" && !/^(?:\{\s*\}|\[\s*\])$/.test(said);
}

export const canExpandTool = ({ name, display }: Pick<ToolRow, "name" | "display">): boolean =>
  name !== PRIVATE_TOOL && saysSomething(display?.summary);

export function toolDetailView(row: Pick<ToolRow, "name" | "display">): ToolDetail | undefined {
  const { summary = "", content_type: contentType, truncated, bytes } = row.display ?? {};
  if (!canExpandTool(row)) return undefined;
  const size = truncated === true ? formatDisplayBytes(bytes) : undefined;
  return {
    summary,
    ...(contentType !== undefined && { contentType }),
    ...((contentType === "text" || contentType === "markdown") && { contentTypeLabel: contentType }),
    truncated: truncated === true,
    ...(size !== undefined && { truncatedSize: size }),
  };
}

export function formatDisplayBytes(bytes: unknown): string | undefined {
  if (typeof bytes !== "number" || !Number.isFinite(bytes) || bytes < 0) return undefined;
  if (bytes < 1024) return sizeText(bytes, 0, "B");
  const kilobytes = bytes / 1024;
  return kilobytes < 1024 ? rounded(kilobytes, "KB") : rounded(kilobytes / 1024, "MB");
}

const rounded = (value: number, unit: string) => sizeText(value, value < 10 ? 1 : 0, unit);

const CAMERA_TASK_SCOPE_MISSING = "camera_task_scope_missing";
const MAX_ERROR_DETAIL_LENGTH = 4096;

/** The camera wasn't asked, because the task that wanted it may not use one. Only the runtime's own facts say so. */
export function hasCameraTaskScopeError({ status, errorCode, detail, output }: ToolRecord): boolean {
  if (status !== "error") return false;
  if (errorCode) return errorCode === CAMERA_TASK_SCOPE_MISSING;
  const text = detail ?? output;
  if (!text || text.length > MAX_ERROR_DETAIL_LENGTH) return false;
  const said = readJson(text, plainRecord);
  return said?.["code"] === CAMERA_TASK_SCOPE_MISSING && said["authorization_status"] === "not_checked";
}

/** Looking for secrets in more would hold up the page. */
const MOST_SHOWN = 500_000;
/** So much tells whether there is anything to see. */
const MOST_LOOKED_AT = 20_000;
export const isCutToolText = (text = ""): boolean => text.length > MOST_SHOWN;

export type RawToolDetail = {
  lacksCameraScope: boolean;
  url?: string;
  command?: string;
  argumentDetail?: string;
  output?: string;
  /** Only the beginning of a text is there. */
  isCut?: true;
};

/**
 * What a call was given and what came of it, without secrets and without what its row says already. Undefined when
 * that leaves nothing to see. Of long texts only the beginning is there as long as nobody reads them.
 */
export function rawToolDetail(tool: ToolRecord, summary?: string, isRead = true): RawToolDetail | undefined {
  if (tool.name === PRIVATE_TOOL) return undefined;
  const { url, command, argumentDetail } = getToolArgumentPresentation(tool);
  const asked = Object.entries({ url, command, argumentDetail }).filter(
    ([, text]) => text !== undefined && !isSaidBySummary(summary, text),
  );
  const shown = [...asked, ["output", tool.detail ?? tool.output] as const].flatMap(([part, text]) =>
    text !== undefined && saysSomething(text) ? [[part, toolText(text, isRead ? MOST_SHOWN : MOST_LOOKED_AT)]] : [],
  );
  const lacksCameraScope = hasCameraTaskScopeError(tool);
  if (!shown.length && !lacksCameraScope) return undefined;
  const isCut = isCutToolText(tool.detail ?? tool.output) || asked.some(([, text]) => isCutToolText(text));
  return { ...Object.fromEntries(shown), lacksCameraScope, ...(isCut && { isCut }) };
}

/** Colours, titles and movements of the cursor, as programs write them for a terminal. */
const TERMINAL_CODES = new RegExp(
  String.raw`\x1b(?:\[[\d;:<=>?]{0,40}[ -/]{0,4}[@-~]|\][^\x07\x1b]{0,2000}(?:\x07|\x1b\\)|[@-Z\\^_])`,
  "g",
);

/** Data has its own way of writing them: what ends a title, and what begins the others. */
const asTerminalCodes = (data: string): string =>
  data.replace(/(?<!\\)\\u00(?:07|1b\\\\)/gi, "\u0007").replace(/(?<!\\)\\u001b/gi, "\u001B");

/** What else has no form, as it stands in files that aren't text. */
const UNSEEN = new RegExp(String.raw`[\x00-\x08\x0b\x0c\x0e-\x1f\x7f]+`, "g");

/** A text of a tool, so that it can be read and gives no secret away. */
export function toolText(said: string, most = MOST_SHOWN): string {
  const written = /^\s*[[{]/.test(said) ? asTerminalCodes(said) : said;
  const text = (written.includes("\u001B") ? written.replace(TERMINAL_CODES, "") : written)
    .replace(UNSEEN, "")
    .replace(/\r\n?/g, "\n");
  if (text.length > most) return `${redactConnectorSecretText(cut(text, most))}…`;
  // Quotes tell where a secret ends, so it goes before they do.
  return readableData(redactConnectorSecretText(text)).trimEnd();
}
