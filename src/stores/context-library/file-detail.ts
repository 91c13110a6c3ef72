import type { NasFileItem } from "#shared/device-files.ts";
import type { FileDetail } from "#src/services/local-server/domains/files.ts";

/** What the device tells of one file, as the lists have it. */
export const toNasFileItem = (detail: FileDetail): NasFileItem => ({
  ...detail,
  filename: detail.filename || (detail.path.split("/").at(-1) ?? ""),
});
