import { sanitizeCrashText } from "#shared/crash-text.ts";

/** An address for the log without what it carries: origin, path and the names of its parameters. */
export function addressWithoutContent(address: string): string {
  const url = URL.parse(address);
  if (!url) return "(no address)";
  const names = [...new Set(url.searchParams.keys())].join("&");
  const place = url.host ? `${url.protocol}//${url.host}${url.pathname}` : url.protocol;
  return sanitizeCrashText(`${place}${names && `?${names}`}`);
}
