import { anything, isRecord, readJson } from "#shared/readers.ts";
import { joinTexts } from "./merge.ts";

/** Times, choices and addresses are one word of plain letters. What somebody has written is more than that. */
const isWritten = (text: string): boolean => /[^!-~]/.test(text.trim());

function textsIn(words: unknown): string[] {
  if (typeof words === "string") return isWritten(words) ? [words.trim()] : [];
  if (Array.isArray(words)) return words.flatMap(textsIn);
  if (!isRecord(words)) return [];
  // What stood there before isn't lost.
  const { was: _was, ...written } = words;
  return Object.values(written).flatMap(textsIn);
}

/** What the user has written in a form, in the order of its fields, from what is kept of it: a line for each window. */
export function writtenInForm(kept: string): string {
  const lines = kept.split("\n").map((line) => readJson(line, anything));
  // Some forms keep one long text as it is.
  return lines.every((words) => typeof words === "object") ? joinTexts(lines.flatMap(textsIn)) : kept;
}
