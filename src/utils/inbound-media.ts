import { isBase64 } from "#shared/base64.ts";

/**
 * Which picture addresses from outside may reach the page. A remote address would be fetched as soon as the
 * conversation opens and tell on the reader, so only pictures that came along, or lie on the device, are shown.
 */
const MAX_IMAGE_BYTES = 5_242_880;
const MAX_INBOUND_IMAGE_BASE64_CHARS = 6_990_508;
const MAX_INBOUND_IMAGE_URI_CHARS = MAX_INBOUND_IMAGE_BASE64_CHARS + 128;
const DEVICE_RELATIVE_URL_MAX_CHARS = 4096;

const DATA_IMAGE_HEADER_RE = /^data:image\/(?:png|jpe?g|gif|webp|avif|bmp);base64$/i;
const DEVICE_RELATIVE_URL_SCHEME_RE = /^\/+[a-z][a-z\d+.-]*:/i;
const DEVICE_RELATIVE_URL_SENTINEL = "https://device.invalid";

export function hasInboundControlCharacters(value: string): boolean {
  return /\p{Cc}/u.test(value);
}

/** An address on the connected device as it came, or undefined when it could lead anywhere else. */
export function normalizeDeviceRelativeUrl(value: unknown): string | undefined {
  if (typeof value !== "string" || value.length > DEVICE_RELATIVE_URL_MAX_CHARS) return undefined;
  if (hasInboundControlCharacters(value)) return undefined;
  const url = value.trim();
  if (!/^\/(?!\/)[^\\]*$/.test(url) || DEVICE_RELATIVE_URL_SCHEME_RE.test(url)) return undefined;
  // A prefix test can be tricked; the parser that the page uses, too, can't.
  const resolved = URL.parse(url, DEVICE_RELATIVE_URL_SENTINEL);
  return resolved?.origin === DEVICE_RELATIVE_URL_SENTINEL ? url : undefined;
}

export function isRenderableInboundImage(uri: string): boolean {
  if (uri.length > MAX_INBOUND_IMAGE_URI_CHARS) return false;
  const trimmed = uri.trim();
  const comma = trimmed.indexOf(",");
  if (comma < 0 || !DATA_IMAGE_HEADER_RE.test(trimmed.slice(0, comma))) return false;
  if (uri.length > MAX_INBOUND_IMAGE_BASE64_CHARS + comma + 1) return false;
  const payload = trimmed.slice(comma + 1);
  if (payload.length % 4 !== 0 || !isBase64(payload)) return false;
  const padding = payload.endsWith("==") ? 2 : payload.endsWith("=") ? 1 : 0;
  return (payload.length * 3) / 4 - padding <= MAX_IMAGE_BYTES;
}
