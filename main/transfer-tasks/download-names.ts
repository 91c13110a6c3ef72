const LONGEST_NAME = 240;
const LONGEST_ENDING = 32;
const RESERVED = /^(con|prn|aux|nul|conin\$|conout\$|com[0-9¹²³]|lpt[0-9¹²³])\s*(\.|$)/i;

/** Cuts a name to so many bytes. A short ending stays, because it says what the file is. */
export function fitFilenameBytes(name: string, maxBytes: number): string {
  if (Buffer.byteLength(name) <= maxBytes) return name;
  const dot = name.lastIndexOf(".");
  const ending = dot > 0 && Buffer.byteLength(name.slice(dot)) <= LONGEST_ENDING ? name.slice(dot) : "";
  let stem = "";
  let room = maxBytes - Buffer.byteLength(ending);
  for (const character of ending ? name.slice(0, dot) : name) {
    room -= Buffer.byteLength(character);
    if (room < 0) break;
    stem += character;
  }
  return stem + ending;
}

/** A title as the name of one file that every system can hold; empty when nothing of it can. */
export function downloadSegment(title: unknown): string {
  if (typeof title !== "string") return "";
  const trimmed = (name: string) => name.replace(/^[\s.]+|[\s.]+$/g, "");
  const plain = trimmed(title.replace(/[\p{Cc}<>:"/\\|?*\u202a-\u202e\u2066-\u2069]/gu, "_"));
  const isReserved = RESERVED.test(plain);
  const fitted = trimmed(fitFilenameBytes(plain, isReserved ? LONGEST_NAME - 1 : LONGEST_NAME));
  return isReserved && fitted ? `_${fitted}` : fitted;
}
