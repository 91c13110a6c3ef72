import { cutBetweenClusters } from "#src/utils/chat/converters/clusters.ts";

/** Steers or breaks the text around it, or can't be seen at all. */
const UNSAFE = /[\p{Cc}\p{Cs}\p{Co}\u200B\u2060\uFEFF\u202A-\u202E\u2066-\u2069]/gu;
/** Of a whole book only the beginning is looked at. */
const REACH = 8;

/** One line of at most that many units, cut between characters as people see them. Nothing when nothing is left. */
export function boundedText(value: string | undefined, maxLength: number): string | undefined {
  if (!value) return undefined;
  const line = value
    .slice(0, maxLength * REACH)
    .replace(UNSAFE, " ")
    .replace(/\s+/gu, " ")
    .trim();
  if (line.length <= maxLength) return line || undefined;
  return `${cutBetweenClusters(line, maxLength - 1, (part) => part.length).trimEnd()}…`;
}
