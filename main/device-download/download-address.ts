import { filledText, matching, record, text, type ReadBy } from "#shared/readers.ts";

const VIEW_PATH = "/api/v1/file/view";

/**
 * What a page says about the device behind a download's address. It can only repeat what the address says already, where
 * one letter may take nine characters.
 */
const downloadMetadata = record({ baseUrl: text(), deviceSn: filledText(), path: matching(/^\//, 65_536) });
export type DownloadMetadata = ReadBy<typeof downloadMetadata>;

/** A web address without a sign-in in it; undefined for anything else. */
export function normalizeDownloadUrl(address: unknown): URL | undefined {
  if (typeof address !== "string" || !URL.canParse(address)) return undefined;
  const url = new URL(address);
  return /^https?:$/.test(url.protocol) && !url.username && !url.password ? url : undefined;
}

/** The metadata, null without any. Throws when it names something else than the address. */
export function validateDeviceRequest(url: URL, given: unknown): DownloadMetadata | null {
  if (given === undefined || given === null) return null;
  const metadata = downloadMetadata(given);
  if (!metadata) throw new Error("invalid device download metadata");
  if (normalizeDownloadUrl(metadata.baseUrl)?.origin !== url.origin) throw new Error("device download origin mismatch");
  if (!URL.canParse(metadata.path, url.origin)) throw new Error("invalid device download route");
  const route = new URL(metadata.path, url.origin);
  const named = [...route.searchParams.keys()];
  const asked = url.searchParams.getAll("path");
  const fits =
    route.origin === url.origin &&
    route.pathname === VIEW_PATH &&
    url.pathname === VIEW_PATH &&
    !route.hash &&
    !url.hash &&
    named.length === 1 &&
    asked.length === 1 &&
    route.searchParams.get("path") === asked[0] &&
    [...url.searchParams.keys()].every((name) => name === "path" || name === "token");
  if (!fits) throw new Error("device download route mismatch");
  return metadata;
}
