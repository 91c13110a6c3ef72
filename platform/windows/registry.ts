import koffi from "koffi";
import { lettersOf } from "./libraries.ts";

const advapi32 = koffi.load("advapi32.dll");
const write = advapi32.func(
  "int __stdcall RegSetKeyValueW(uintptr_t root, str16 key, str16 name, uint32_t kind, const void* value, uint32_t size)",
);
const read = advapi32.func(
  "int __stdcall RegGetValueW(uintptr_t root, str16 key, str16 name, uint32_t kinds, void* kind, _Out_ uint16_t* value, _Inout_ uint32_t* size)",
);

const OF_THIS_USER = 0x80000001;
const TEXT = 1;
const ONLY_TEXT = 2;
/** In letters. */
export const LONGEST_TEXT = 4096;

/** What stands in a buffer up to its end. */
export const textIn = (letters: Uint16Array): string => lettersOf(letters, letters.length).split("\0", 1)[0]!;

/** A text that is kept for this user, with the system's names in it replaced by what they stand for. */
export function readUserText(key: string, name: string): string | undefined {
  const [answer, size] = [new Uint16Array(LONGEST_TEXT), [LONGEST_TEXT * 2]];
  return read(OF_THIS_USER, key, name, ONLY_TEXT, null, answer, size) === 0 ? textIn(answer) : undefined;
}

export function writeUserText(key: string, name: string, text: string): boolean {
  const bytes = Buffer.from(`${text}\0`, "utf16le");
  return write(OF_THIS_USER, key, name, TEXT, bytes, bytes.length) === 0;
}
