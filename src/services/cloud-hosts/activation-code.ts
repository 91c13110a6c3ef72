export const CODE_LENGTH = 16;

/** People copy codes with spaces, dashes and small letters. */
export const normalizeCloudActivationCode = (text: string): string => text.replace(/[^a-z\d]/gi, "").toUpperCase();

/** Puts a copied text in the place of the selection. What doesn't fit is left out, never what stood there. */
export function pasteCloudActivationCode(code: string, pasted: string, start = code.length, end = start): string {
  const room = Math.max(0, CODE_LENGTH - code.length + (end - start));
  return code.slice(0, start) + normalizeCloudActivationCode(pasted).slice(0, room) + code.slice(end);
}
