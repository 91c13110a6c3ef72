/** The places of keys on a keyboard, as the first PC keyboards numbered them. Systems still do, with little changes. */
const rows: [first: number, keys: string][] = [
  [2, "1234567890-="],
  [16, "QWERTYUIOP[]"],
  [30, "ASDFGHJKL;'`"],
  [43, "\\ZXCVBNM,./"],
];

const named: Record<string, number> = {
  Escape: 1,
  Backspace: 14,
  Tab: 15,
  Enter: 28,
  Control: 29,
  Shift: 42,
  Alt: 56,
  Space: 57,
  CapsLock: 58,
  ...Object.fromEntries(Array.from({ length: 10 }, (_, n) => [`F${n + 1}`, 59 + n])),
  F11: 87,
  F12: 88,
};

const codes = new Map<string, number>([
  ...rows.flatMap(([first, keys]) => keys.split("").map((key, n): [string, number] => [key, first + n])),
  ...Object.entries(named),
]);

/** The key that has this name on an American keyboard. */
export const keyCode = (name: string): number | undefined => codes.get(name.length === 1 ? name.toUpperCase() : name);
