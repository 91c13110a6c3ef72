import { i18n } from "#src/i18n/index.ts";
import type { Language } from "#src/i18n/languages.ts";

/** How programs wrote text before UTF-8. Tables that a bank or an office program saves still come like that. */
const OLDER: Partial<Record<Language, string>> = {
  "zh-CN": "gb18030",
  "zh-TW": "big5",
  ja: "shift_jis",
  ko: "euc-kr",
};

/** The encoding of a piece of text: UTF-8 unless it would be mostly unreadable. A few torn characters aren't enough. */
export function encodingOf(bytes: Uint8Array): string {
  try {
    new TextDecoder("utf-8", { fatal: true }).decode(bytes);
    return "utf-8";
  } catch {
    let [readable, unreadable] = [0, 0];
    for (const char of new TextDecoder().decode(bytes))
      if (char === "\uFFFD") unreadable++;
      else if (char > "\x7f") readable++;
    return unreadable > readable ? (OLDER[i18n.language as Language] ?? "windows-1252") : "utf-8";
  }
}

/** The bytes up to the end of their last line: where it ends is the same in all of these encodings. */
export const wholeLines = (bytes: Uint8Array): Uint8Array =>
  bytes.subarray(0, bytes.lastIndexOf(0x0a) + 1 || undefined);
