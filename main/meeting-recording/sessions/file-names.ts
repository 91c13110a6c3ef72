import { extname } from "node:path";
import { IMPORTED, type RecordingManifest } from "#shared/recordings.ts";

const MOST_LETTERS = 100;
/** With its ending the name has to fit into what file systems allow. */
const MOST_BYTES = 230;
const UNNAMED = "Recording ";

export function recordingFilename(mimeType: string): string {
  const ending = Object.keys(IMPORTED).find((known) => mimeType.startsWith(IMPORTED[known] ?? "-"));
  return `recording${ending ?? ".webm"}`;
}

/** A title as the name of a file, on whatever system the device's files are opened later. */
export function sanitizeRecordTitle(title: string): string {
  const plain = title
    .toWellFormed()
    .replace(/[/\\\p{Cc}\uFFFD]/gu, "")
    .replace(/[<>:"|?*]/g, " ")
    .replace(/\.{2,}/g, ".")
    .replace(/ {2,}/g, " ")
    .trim()
    .replace(/^\.+/, "")
    .trim();
  const letters = Array.from(plain).slice(0, MOST_LETTERS);
  while (Buffer.byteLength(letters.join("")) > MOST_BYTES) letters.pop();
  return letters.join("").trim();
}

export function recordFileName(title: string, ending: string, createdAt: number): string {
  const begun = new Date(createdAt);
  const at = Number.isNaN(begun.getTime()) ? new Date() : begun;
  const two = (value: number) => String(value).padStart(2, "0");
  const day = `${at.getFullYear()}-${two(at.getMonth() + 1)}-${two(at.getDate())}`;
  const name = sanitizeRecordTitle(title) || `${UNNAMED}${day} ${two(at.getHours())}-${two(at.getMinutes())}`;
  return `${name}.${ending.toLowerCase().replace(/^\./, "")}`;
}

/** The name of a recording's file on its device. One whose record was lost gets another. */
export const uploadNameOf = ({ uploadFilename, title, mimeType, startedAt }: RecordingManifest): string =>
  uploadFilename ?? recordFileName(title, extname(recordingFilename(mimeType)), startedAt);
