import { REDACTED, redactConnectorSecretText } from "#src/utils/connectors/redact-secrets.ts";
import type { ToolRecord } from "../records.ts";

/** A call of this tool holds what an app keeps for itself. */
export const PRIVATE_TOOL = "app_data";

type Named = Pick<ToolRecord, "name" | "label">;

/** What a call does, where its producer's preview tells it for certain. */
export type ToolAction =
  | { kind: "fileSearchSkill" | "readDocument" | "writeScript" | "editScript" }
  | { kind: "planTasks" | "executeTasks"; count: number };

const SCRIPT = String.raw`[^\s"'|;&]+\.(?:py|sh|bash|zsh|js|mjs|cjs|ts|rb|pl|php|lua|r|sql|ps1|bat|cmd)`;
const SCRIPT_PATH_RE = new RegExp(`^${SCRIPT}$`, "i");
const SCRIPT_COMMAND_RE = new RegExp(String.raw`(?:^|\s)${SCRIPT}(?:\s|$)`, "i");
const FILE_TOOL_NAME_RE = /^(?:read|write|edit|patch|view|create|open)(?:[_-](?:file|document|image|pdf))?$|^patch$/i;
const LABEL_FILE_PATH_RE = /(?:^|[\s/\\])[^\s/\\]+\.([A-Za-z\d]{1,5})$/;
const FILE_BADGE_FORMATS = new Set(
  "PDF DOC DOCX XLS XLSX PPT PPTX CSV TXT MD JSON YAML YML XML HTML CSS JS TS PY SH SQL PNG JPG JPEG GIF WEBP SVG MP3 MP4 MOV WAV ZIP".split(
    " ",
  ),
);

const EMOJI = /^\p{Extended_Pictographic}\uFE0F?\s*/u;

export function toolActionLabel({ name, label = "" }: Named): ToolAction | undefined {
  const tool = name.trim().toLowerCase();
  const preview = label.trim().replace(/^(?:📖|📋|🔀)\s*/u, "");
  switch (tool) {
    case "skill_view":
      return preview === "file-search" ? { kind: "fileSearchSkill" } : undefined;
    case "read_document":
      return ["", "read_document"].includes(preview.toLowerCase()) ? { kind: "readDocument" } : undefined;
    case "todo":
      return counted("planTasks", /^planning (0|[1-9]\d*) task(?:s|\(s\))?$/.exec(preview));
    case "delegate_task":
      return counted("executeTasks", /^([1-9]\d*) (?:tasks: \S|parallel tasks$)/.exec(preview));
    case "write_file":
    case "write-file":
    case "write":
      return SCRIPT_PATH_RE.test(preview) ? { kind: "writeScript" } : undefined;
    case "patch":
    case "edit":
      return SCRIPT_PATH_RE.test(preview) ? { kind: "editScript" } : undefined;
    default:
      return undefined;
  }
}

function counted(kind: "planTasks" | "executeTasks", found: RegExpExecArray | null): ToolAction | undefined {
  const count = Number(found?.[1]);
  return Number.isSafeInteger(count) ? { kind, count } : undefined;
}

export const isTerminalScriptTool = ({ name, label = "" }: Named): boolean =>
  ["terminal", "bash", "shell", "run_command"].includes(name.trim().toLowerCase()) && SCRIPT_COMMAND_RE.test(label);

/** The title of a call's row. */
export function toolLabelView(
  tool: Named,
  localizeName: (name: string) => string,
  scriptCommandLabel?: string,
  localizeAction?: (action: ToolAction) => string,
): string {
  const action = toolActionLabel(tool);
  if (scriptCommandLabel && isTerminalScriptTool(tool)) return scriptCommandLabel;
  if (action && localizeAction) return localizeAction(action);
  // The row has an icon of its own.
  return tool.label?.trim().replace(EMOJI, "") || localizeName(tool.name);
}

const comparableDisplayText = (text = ""): string =>
  text
    .trim()
    .replace(EMOJI, "")
    .replaceAll(/[\s"'`.,:;…]+/g, " ")
    .trim()
    .toLowerCase();

/** What stands beside the title: only what that doesn't say already. */
export function toolArgsSummaryView(title: string, argsSummary: string | undefined, tool: Named): string | undefined {
  // Only their names tell some secrets, so they go before the names do.
  // A producer that cuts them may cut a character in half.
  const summary = readable(redactConnectorSecretText(argsSummary)).replace(/[\uD800-\uDBFF]$/, "");
  if (tool.name === PRIVATE_TOOL || !comparableDisplayText(summary)) return undefined;
  if (/^\[truncated\]$/i.test(summary.trim())) {
    const format = LABEL_FILE_PATH_RE.exec(tool.label?.trim() ?? "")?.[1]?.toUpperCase() ?? "";
    return FILE_TOOL_NAME_RE.test(tool.name.trim()) && FILE_BADGE_FORMATS.has(format) ? format : undefined;
  }
  return comparableDisplayText(summary) === comparableDisplayText(title) ? undefined : summary;
}

/** Whether the row says the text already, in a line that is short enough to be seen whole. */
export const isSaidBySummary = (summary: string | undefined, text: string): boolean =>
  summary !== undefined &&
  summary.length <= 60 &&
  comparableDisplayText(readable(text)) === comparableDisplayText(summary);

const JSON_VALUE = /"(?:[^"\\]|\\.)*"\s*:\s*(?:"((?:[^"\\]|\\.)*)"?|(-?[\d.]+|true|false))/g;

/** Some producers sum arguments up as JSON, often cut in the middle. Its values are what the user can read. */
function readable(summary: string): string {
  // Of a web address the page is enough, and the user's own files are known by their folders.
  if (!summary.trimStart().startsWith("{"))
    return summary.replace(/^https?:\/\/(?:www\.)?(\S+?)\/?$/, "$1").replace(/^\/data\/user\/(?=.)/, "");
  const values = [...summary.slice(0, 2000).matchAll(JSON_VALUE)]
    .map(([, text = "", plain]) => plain ?? unescaped(text))
    .filter((value) => value.trim() && value !== REDACTED);
  return values.map(readable).join(", ");
}

function unescaped(text: string): string {
  try {
    return String(JSON.parse(`"${text}"`));
  } catch {
    return text;
  }
}
