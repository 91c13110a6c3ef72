import { normalizeVisibleText } from "./visible-text.ts";

const IDEOGRAPH = /[\u4E00-\u9FFF]/;

/**
 * Perhaps letters for an input method that were never turned into words: their numbers choose among suggestions. "See you
 * 3 weeks later" looks the same, so nothing may be left out for it.
 */
export function looksLikeRawPinyin(text: string): boolean {
  // Most of what is typed has no number, or is long.
  if (!/\d/.test(text)) return false;
  const letters = text.toLowerCase().replace(/[\s,.;:!?，。；：！？_-]/g, "");
  if (!letters || IDEOGRAPH.test(letters)) return false;
  const plain = letters.replace(/[^a-z\d]/g, "").length;
  return plain > 0.88 * letters.length && /[a-z]{2}\d/.test(letters);
}

/** Only these are keys. Any other bracket was typed. */
const TOKEN =
  /\[(Backspace|Delete|Tab|Escape|Up|Down|Left|Right|Paste#[^\]]*|PasteRedacted[^\]]*|PasteNonText|(?:(?:Ctrl|Alt|Meta)\+)+[A-Z\d])\]/g;

/** The text as it stood in the end: corrections are applied, at the place where they were made. */
export function reconstructStream(stream: string): string {
  const written: string[] = [];
  let at = 0;
  let isAllSelected = false;
  const clear = () => {
    written.length = 0;
    at = 0;
    isAllSelected = false;
  };
  const write = (text: string) => {
    if (isAllSelected) clear();
    const letters = Array.from(text);
    written.splice(at, 0, ...letters);
    at += letters.length;
  };
  const press = (token: string) => {
    if (token === "Ctrl+A" || token === "Meta+A") isAllSelected = true;
    else if (token === "Backspace" || token === "Delete") {
      if (isAllSelected) clear();
      else if (token === "Delete") written.splice(at, 1);
      else if (at > 0) written.splice(--at, 1);
    } else if (token === "Left" || token === "Right") {
      isAllSelected = false;
      at = Math.max(0, Math.min(written.length, at + (token === "Left" ? -1 : 1)));
    } else if (token === "Up" || token === "Down") {
      isAllSelected = false;
      at = written.length;
    } else if (token.startsWith("PasteRedacted")) write("〔敏感粘贴已排除〕");
    else if (token === "PasteNonText") write("〔粘贴了非文本内容〕");
    else if (token.startsWith("Paste#") && isAllSelected) clear();
  };
  if (!stream.includes("[")) return normalizeVisibleText(stream);
  let end = 0;
  for (const { 0: whole, 1: token = "", index } of stream.matchAll(TOKEN)) {
    if (index > end) write(stream.slice(end, index));
    press(token);
    end = index + whole.length;
  }
  if (end < stream.length) write(stream.slice(end));
  return normalizeVisibleText(written.join(""));
}
