import type { Reader } from "../readers.ts";

/** A text as the system shows it: one line without control characters, cut with "…". */
export const shownText =
  (cap: number): Reader<string> =>
  (value) => {
    if (typeof value !== "string") return undefined;
    // oxlint-disable-next-line no-control-regex
    const plain = value.replace(/[\u0000-\u001f\u007f-\u009f]/g, " ").replace(/\s+/g, " ");
    const characters = Array.from(plain.trim());
    if (characters.length === 0) return undefined;
    return characters.length > cap ? `${characters.slice(0, cap - 1).join("")}…` : characters.join("");
  };

const LONGEST_NAME = 2000;
const JOINERS = /\u200d/g;
const HIDDEN = /[\p{Cc}\p{Cf}\u2028\u2029]/u;
/** Ids, keys, markup and placeholders. */
const TECHNICAL_LABEL =
  /[0-9a-f]{8}-[0-9a-f]{4}-|\b(?=[a-z]*\d)(?=\d*[a-f])[0-9a-f]{16,}\b|<\/?[a-z!]|\{\{|\}\}|\$\{|^[\w-]+(?:\.[\w-]+){2,}$/i;
const EXPLICIT_PATH = /(?:^|[\s"'=:(])(?:~?\/\S|\.{1,2}[\\/]|[a-z]:[\\/]|\\\\|file:)/i;
const RELATIVE_FILE = /[^.\\/]\.(?:[a-z][a-z0-9]{0,4}|[A-Z][A-Z0-9]{1,4})$/;
const MULTI_SEGMENT_PATH = /^[^\\/]+(?:\\[^\\/]+|(?:\/[^\\/]+){2,})/;
const CALENDAR_DATE = /^\d{1,4}\/\d{1,2}\/\d{1,4}[.,;)]?$/;

/** A name from a task, a server or a file that may be shown to anybody who sees the screen; empty for all others. */
export function notificationDisplayName(value: unknown, maxLength = 80): string {
  if (typeof value !== "string" || value.length > LONGEST_NAME) return "";
  const plain = value.replace(JOINERS, "").trim();
  if (HIDDEN.test(plain) || TECHNICAL_LABEL.test(plain) || EXPLICIT_PATH.test(plain)) return "";
  const isFile = (part: string) =>
    RELATIVE_FILE.test(part) || (MULTI_SEGMENT_PATH.test(part) && !CALENDAR_DATE.test(part));
  if (plain.split(/[\s"'=:]+/).some(isFile) || isJsonList(plain)) return "";
  return Array.from(value.replace(/\s+/g, " ").trim()).slice(0, maxLength).join("");
}

function isJsonList(text: string): boolean {
  if (!text.startsWith("[")) return false;
  try {
    return Array.isArray(JSON.parse(text));
  } catch {
    return false;
  }
}
