import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";

const THUMBNAIL = 120;

/** Where a composer gets the pictures of files; none while the device is away. */
export const thumbnailUrl = (path: string): string =>
  getCurrentLocalServerClient()?.getThumbnailUrl(path, THUMBNAIL) ?? "";
