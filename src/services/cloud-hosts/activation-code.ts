import { plainTyped } from "#src/utils/plain-typed.ts";

export const CODE_LENGTH = 16;

/** People copy codes with spaces, dashes and small letters, and type them on Asian keyboards in wide ones. */
export const normalizeCloudActivationCode = (text: string): string =>
  plainTyped(text)
    .replace(/[^a-z\d]/gi, "")
    .toUpperCase();

/** The code alone, where words that were copied with it stand around it. */
const wholeCode = new RegExp(String.raw`(?<![a-z\d])[a-z\d]{${CODE_LENGTH}}(?![a-z\d])`, "i");

/** Puts a copied text in the place of the selection. What doesn't fit is left out, never what stood there. */
export function pasteCloudActivationCode(code: string, pasted: string, start = code.length, end = start): string {
  const room = Math.max(0, CODE_LENGTH - code.length + (end - start));
  const given = wholeCode.exec(plainTyped(pasted))?.[0] ?? pasted;
  return code.slice(0, start) + normalizeCloudActivationCode(given).slice(0, room) + code.slice(end);
}

/** The field as the browser has changed it, and where its caret is then. */
export function typeCloudActivationCode(text: string, caret = text.length): { code: string; caret: number } {
  const after = normalizeCloudActivationCode(text.slice(caret));
  const before = normalizeCloudActivationCode(text.slice(0, caret)).slice(0, Math.max(0, CODE_LENGTH - after.length));
  return { code: before + after, caret: before.length };
}
