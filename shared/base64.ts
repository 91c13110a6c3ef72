const CHUNK = 32_768;

/** Newer browsers and hosts have both directions built in, many times as fast. */
type Native = { toBase64?: () => string; fromBase64?: (text: string) => Uint8Array<ArrayBuffer> };

export function toBase64(bytes: Uint8Array): string {
  const native = (bytes as Native).toBase64;
  if (native) return native.call(bytes);
  let binary = "";
  // More arguments at once would overflow the stack.
  for (let at = 0; at < bytes.length; at += CHUNK) binary += String.fromCharCode(...bytes.subarray(at, at + CHUNK));
  return btoa(binary);
}

/** Undefined when the text isn't base64. */
export function fromBase64(base64: string): Uint8Array<ArrayBuffer> | undefined {
  const native = (Uint8Array as Native).fromBase64;
  try {
    return native
      ? native.call(Uint8Array, base64)
      : Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
  } catch {
    return undefined;
  }
}

/** The form for addresses and headers: other signs, no padding. */
export const toBase64Url = (bytes: Uint8Array): string =>
  toBase64(bytes).replaceAll("+", "-").replaceAll("/", "_").replace(/=+$/, "");

export const fromBase64Url = (text: string): Uint8Array<ArrayBuffer> | undefined =>
  fromBase64(text.replaceAll("-", "+").replaceAll("_", "/"));

/**
 * Whether a text of any length is nothing else. It looks for what doesn't belong there: a program that runs all day compiles
 * expressions in a simpler way, and one that takes letter after letter then fails after four million.
 */
export function isBase64(text: string): boolean {
  const padding = text.endsWith("==") ? 2 : text.endsWith("=") ? 1 : 0;
  return text.length > padding && !/[^A-Za-z\d+/]/.test(text.slice(0, text.length - padding));
}
