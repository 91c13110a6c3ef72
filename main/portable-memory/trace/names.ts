import { createHash } from "node:crypto";
import { trimEnd } from "#shared/trim-end.ts";

/** Where the days lie on the device's share, and how its folders may be called. */
export const TRACE_ROOT = "/dav/daily-trace";
export const EXCLUSIONS_FILE = `${TRACE_ROOT}/exclusions.json`;
export const MOST_SUFFIX = 9999;

const MOST_BYTES = 120;
// oxlint-disable-next-line no-control-regex
const FORBIDDEN = /[\u0000-\u001f\u007f<>:"/\\|?*#%]/;
const RESERVED = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\..*)?$/i;

export const validFolderName = (value: unknown): value is string =>
  typeof value === "string" &&
  value !== "" &&
  Buffer.byteLength(value) <= MOST_BYTES &&
  value === value.normalize("NFC") &&
  value === value.trim() &&
  !value.startsWith(".") &&
  !/[ .]$/.test(value) &&
  !FORBIDDEN.test(value) &&
  !RESERVED.test(value);

function cleaned(value: string): string {
  const letters = Array.from(value.normalize("NFC"), (letter) => (FORBIDDEN.test(letter) ? "-" : letter));
  const name = trimEnd(letters.join("").trim().replace(/^\.+/, ""), " .");
  let [bounded, bytes] = ["", 0];
  for (const letter of name) {
    bytes += Buffer.byteLength(letter);
    if (bytes > MOST_BYTES) break;
    bounded += letter;
  }
  return trimEnd(bounded, " .");
}

/** A name that every system takes for a folder. */
export const dailyTraceFolderName = (value: string | undefined, fallback: string): string =>
  [cleaned(value ?? ""), cleaned(fallback)].find(validFolderName) ?? "Desktop";

export const baseFolder = (computer: string, target: string): string => `${TRACE_ROOT}/${computer}/${target}`;

/** A name that is taken by somebody else is followed by the next one. */
export const remotePathOf = (base: string, day: string, suffix: number): string =>
  `${base}/${day.slice(0, 7)}/${day}${suffix ? `-${suffix}` : ""}.md`;

/** As it stands in a request; folders have names in any language. */
export const addressOf = (path: string): string => path.split("/").map(encodeURIComponent).join("/");

/** Tells the files of this computer and account from all others on the device. */
export const streamKeyOf = (deviceId: string, epoch: string): string =>
  createHash("sha256").update(`${deviceId}\n${epoch}`).digest("hex");

/** The folders above a month, the outermost first, and the months. None above the root is ever made. */
export function planMkcols(base: string, monthDirs: readonly string[]): string[] {
  const parts = base.split("/").filter(Boolean);
  const above = parts.map((_, at) => `/${parts.slice(0, at + 1).join("/")}`);
  const inside = above.filter((path) => path === TRACE_ROOT || path.startsWith(`${TRACE_ROOT}/`));
  return [...inside, ...[...new Set(monthDirs)].sort().map((month) => `${base}/${month}`)];
}
