import { sizeText } from "./size-text.ts";

/** A size for people: "1.5 KB", "10 KB". */
export function formatBytes(bytes: number): string {
  if (!(bytes > 0)) return sizeText(0, 0, "B");
  if (bytes < 1024) return sizeText(bytes, 0, "B");
  const units = ["KB", "MB", "GB"];
  let value = bytes / 1024;
  let unit = 0;
  for (; value >= 1024 && unit < units.length - 1; unit++) value /= 1024;
  return sizeText(value, value < 10 ? 1 : 0, units[unit]!);
}
