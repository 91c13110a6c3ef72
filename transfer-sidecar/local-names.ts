import { Fault } from "./faults.ts";

/** Names that Windows keeps for its devices, whatever their ending. */
const RESERVED = /^(con|prn|aux|nul|conin\$|conout\$|com[0-9¹²³]|lpt[0-9¹²³])\s*(\.|$)/i;
const NAME_INVALID = "62022";

/** The name of a device's file as this system can hold it. It never leads out of its folder. */
export function localName(name: string, platform: NodeJS.Platform = process.platform): string {
  if (name === "" || name === "." || name === "..") throw new Fault(NAME_INVALID);
  const isWindows = platform === "win32";
  // oxlint-disable-next-line no-control-regex
  const plain = name.replace(isWindows ? /[\u0000-\u001f<>:"/\\|?*]/g : /[\u0000/]/g, "_");
  if (!isWindows) return plain;
  const ended = plain.replace(/[. ]+$/, (end) => "_".repeat(end.length));
  return RESERVED.test(ended) ? `_${ended}` : ended;
}

/** Each part of a relative path of the device. */
export const localSegments = (rel: string, platform?: NodeJS.Platform): string[] =>
  rel.split("/").map((name) => localName(name, platform));

/** "a.txt", "a (1).txt", "a (2).txt" and so on. */
export function* freeNames(name: string): Generator<string> {
  yield name;
  const dot = name.lastIndexOf(".");
  const [stem, end] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ""];
  for (let at = 1; at < 10_000; at++) yield `${stem} (${at})${end}`;
}
