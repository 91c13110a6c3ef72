const PAGES = /\.x?html?$/i;

/**
 * Whether a page has come in place of a device's file. The networks of hotels and companies answer so, with status 200.
 * A device says of its files what tells them from their next version, or at least that they can be had in parts, and of
 * few others that they are pages.
 */
export const isStrangersPage = (file: string, header: (name: string) => unknown): boolean =>
  /^text\/html\b/i.test(String(header("content-type"))) &&
  !header("etag") &&
  !header("last-modified") &&
  header("accept-ranges") !== "bytes" &&
  !PAGES.test(file);
