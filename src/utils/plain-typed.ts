/**
 * A code, a number or an address as it was meant: Asian keyboards write wide letters and signs, Arabic ones digits of their
 * own, and copied texts bring invisible signs along. Nothing for words that people will read.
 */
export const plainTyped = (typed: string): string =>
  typed
    .normalize("NFKC")
    .replace(/\p{Cf}/gu, "")
    .replace(/[\u0660-\u0669\u06f0-\u06f9]/g, (digit) => String(digit.charCodeAt(0) % 16))
    .trim();

/** Chinese keyboards write the colon of "https://" wide. What stands behind it is the address's own. */
export const plainScheme = (typed: string): string => typed.trim().replace(/^(https?)[:：][/／]{2}/i, "$1://");
