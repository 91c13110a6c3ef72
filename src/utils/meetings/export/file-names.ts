import { trimEnd } from "#shared/trim-end.ts";

/** What the host takes for the name of a file, without its ending. */
const MAX_GENERATED_BASENAME_BYTES = 200;
const LONGEST_PART = 96;
const NAMELESS = "meeting-report";
const RESERVED = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;

/** A title as a part of a file's name, on every system. */
export function cleanFilenamePart(raw: string, fallback = NAMELESS): string {
  const plain = raw
    .normalize("NFKC")
    .replace(/[\p{Cc}\u202A-\u202E\u2066-\u2069]/gu, (character) => (/\s/.test(character) ? " " : ""))
    .replace(/[<>:"/\\|?*]/g, " ")
    .replace(/\s+/g, " ")
    .trim()
    .replace(/^\.+|(?<!\.)\.+$/g, "")
    .trim();
  const cut = trimEnd(Array.from(plain).slice(0, LONGEST_PART).join("").trim(), ". ");
  const name = cut || fallback;
  return RESERVED.test(name) ? `${name} report` : name;
}

/** The longest beginning that fits. No character is cut in half. */
export function truncateUtf8(value: string, maxBytes: number): string {
  const encoder = new TextEncoder();
  let bytes = 0;
  let kept = "";
  for (const character of value) {
    bytes += encoder.encode(character).length;
    if (bytes > maxBytes) break;
    kept += character;
  }
  return trimEnd(kept.trim(), ". ");
}

/** The day on which it was, as it stands in the names of files; nothing when nobody knows. */
export function meetingExportLocalDate(createdAt: string): string {
  const date = new Date(createdAt);
  if (Number.isNaN(date.getTime())) return "";
  const two = (part: number) => String(part).padStart(2, "0");
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

/** Without the ending. */
export function meetingExportBasename(title: string, createdAt: string): string {
  const date = meetingExportLocalDate(createdAt);
  const suffix = date && ` ${date}`;
  return (truncateUtf8(cleanFilenamePart(title), MAX_GENERATED_BASENAME_BYTES - suffix.length) || NAMELESS) + suffix;
}

/** The sound keeps its ending, and is called like its meeting: on the device it has a name that says nothing. */
export function safeMeetingAudioDownloadFilename(title: string, audioPath: string): string {
  const source = audioPath.slice(audioPath.lastIndexOf("/") + 1);
  const dot = source.lastIndexOf(".");
  const ending = dot > 0 && dot < source.length - 1 ? source.slice(dot) : "";
  const base = truncateUtf8(cleanFilenamePart(title, ""), MAX_GENERATED_BASENAME_BYTES);
  return base ? base + ending : source || "meeting-audio.m4a";
}
