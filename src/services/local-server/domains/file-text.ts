import { i18n } from "#src/i18n/index.ts";
import type { Language } from "#src/i18n/languages.ts";

/** Whether every character of it is one. The last one may be cut. */
function isWritten(bytes: Uint8Array, encoding: string): boolean {
  try {
    new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: true });
    return true;
  } catch {
    return false;
  }
}

/**
 * How programs wrote text before UTF-8. Tables that a bank or an office program saves still come like that. Chinese and
 * Japanese are told by their bytes, whatever the user speaks; Korean ones look like Chinese.
 */
function olderEncodingOf(bytes: Uint8Array): string {
  let [pairs, western, low, kana] = [0, 0, 0, 0];
  for (let at = 0; at < bytes.length; at++) {
    const [before = 0, lead = 0, trail = 0] = [bytes[at - 1], bytes[at], bytes[at + 1]];
    if (lead < 0x80) continue;
    pairs++;
    // A single letter with an accent stands within a word, or before a blank.
    const isInWord = (before >= 0x41 && before <= 0x5a) || (before >= 0x61 && before <= 0x7a);
    const endsPair = at >= 2 && bytes[at - 2]! >= 0x80;
    if (trail < 0x40 || (isInWord && !endsPair)) western++;
    else if (trail < 0x80) low++;
    if (lead === 0x82 || lead === 0x83) kana++;
    if (trail >= 0x40) at++;
  }
  if (western * 2 > pairs) return "windows-1252";
  if (kana * 4 > pairs) return "shift_jis";
  if ((i18n.language as Language) === "ja" && isWritten(bytes, "shift_jis")) return "shift_jis";
  if (low * 7 > pairs) return "big5";
  return (i18n.language as Language) === "ko" ? "euc-kr" : "gb18030";
}

/** Two bytes for each character, as Windows writes what it calls "Unicode". A mark at the beginning says so. */
export function wideEncodingOf([first, second]: Uint8Array): "utf-16le" | "utf-16be" | undefined {
  if (first === 0xff && second === 0xfe) return "utf-16le";
  return first === 0xfe && second === 0xff ? "utf-16be" : undefined;
}

/** The bytes of such a text without a character at their end that is cut. Never empty, so that reading goes on. */
export function wholeWideCharacters(bytes: Uint8Array, encoding: "utf-16le" | "utf-16be"): Uint8Array {
  const end = bytes.length - (bytes.length % 2);
  const high = bytes[encoding === "utf-16le" ? end - 1 : end - 2] ?? 0;
  const isHalf = high >= 0xd8 && high < 0xdc;
  return bytes.subarray(0, (isHalf ? end - 2 : end) || undefined);
}

/** The encoding of a piece of text: UTF-8 unless it would be mostly unreadable. A few torn characters aren't enough. */
export function encodingOf(bytes: Uint8Array): string {
  const wide = wideEncodingOf(bytes);
  if (wide) return wide;
  try {
    new TextDecoder("utf-8", { fatal: true }).decode(bytes);
    return "utf-8";
  } catch {
    let [readable, unreadable] = [0, 0];
    for (const char of new TextDecoder().decode(bytes))
      if (char === "\uFFFD") unreadable++;
      else if (char > "\x7f") readable++;
    return unreadable > readable ? olderEncodingOf(bytes) : "utf-8";
  }
}

/** The bytes up to the end of their last line: where it ends is the same in all of these encodings. */
export const wholeLines = (bytes: Uint8Array): Uint8Array =>
  bytes.subarray(0, bytes.lastIndexOf(0x0a) + 1 || undefined);
