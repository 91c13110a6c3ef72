const LONGEST_NAME = 255;
const LONGEST_ENDING = 32;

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

/**
 * A title, or the name of a device's file, as the name of one file; empty when it can't be one. What only some systems
 * can't hold is changed where the file is written.
 */
export function downloadName(title: unknown): string {
  if (typeof title !== "string" || title === "." || title === "..") return "";
  return fitFilenameBytes(title.replace(/[\p{Cc}/\u202a-\u202e\u2066-\u2069]/gu, "_"), LONGEST_NAME);
}
