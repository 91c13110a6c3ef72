/** Where a device takes a package with an app. */
export const APP_PACKAGE_PATH = "/api/v1/apps/admin/import";

const MEGABYTE = 1024 * 1024;
const LARGEST = 2048 * MEGABYTE;
const LONGEST_MS = 30 * 60_000;
const SHORTEST_MS = 4 * 60_000;
/** Beside one second for each megabyte. */
const UNPACKING_MS = 3 * 60_000;

/** How long an upload of that many bytes may take. Throws for a size that no device takes. */
export function appPackageUploadTimeoutMs(fileSize: number): number {
  if (!Number.isSafeInteger(fileSize) || fileSize < 1 || fileSize > LARGEST)
    throw new Error("app package size must be between 1 byte and 2 GiB");
  return Math.min(LONGEST_MS, Math.max(SHORTEST_MS, UNPACKING_MS + Math.ceil((fileSize / MEGABYTE) * 1000)));
}
