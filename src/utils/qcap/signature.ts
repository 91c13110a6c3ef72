import { toBase64Url } from "#shared/base64.ts";
import { CLOUD_PROXY_PREFIXES } from "#shared/cloud-addresses.ts";
import { PROTOCOL, SIGNATURE_PREFIX } from "#shared/cloud-protocol.ts";
import { bytesToHex, sha256 } from "./hex.ts";

export type SignedParts = {
  method: string;
  /** As the gateway receives it. */
  path: string;
  query: string;
  body: Uint8Array<ArrayBuffer>;
  timestamp: string;
  nonce: string;
};

export async function signCanonical(key: CryptoKey, parts: SignedParts): Promise<string> {
  const { method, path, query, body, timestamp, nonce } = parts;
  const text = [PROTOCOL, method, path, query, bytesToHex(await sha256(body)), timestamp, nonce].join("\n");
  const signature = await crypto.subtle.sign("HMAC", key, new TextEncoder().encode(text));
  return SIGNATURE_PREFIX + toBase64Url(new Uint8Array(signature));
}

export function canonicalQuery(query: URLSearchParams): string {
  const pairs = [...query].sort(([a, x], [b, y]) => compare(a, b) || compare(x, y));
  return new URLSearchParams(pairs).toString();
}

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);

const PREFIXES = [CLOUD_PROXY_PREFIXES.CN, CLOUD_PROXY_PREFIXES.Global, "/__morvane_cloud"];

/** The gateway never sees the prefix under which a browser's own origin forwards to it. */
export function upstreamQcapPath(path: string): string {
  const prefix = PREFIXES.find((prefix) => path === prefix || path.startsWith(`${prefix}/`));
  return prefix === undefined ? path : path.slice(prefix.length) || "/";
}
