import { homedir } from "node:os";

const LONGEST = 8192;
const secretName =
  "tokens?|authorization|cookies?|password|passwd|passphrase|secret|credentials?|signature|(?:api|private)[_-]?key|verifier";
// Quoted, quoted inside a text that is quoted itself, or bare.
const secretValue = String.raw`"(?:[^"\\]|\\.)*"?|'[^']*'?|\\+"[^"]*"?|[^\s,;&}\]]+`;
const patterns: [RegExp, string][] = [
  [/\b(bearer|basic)\s+[\w.~+/=-]+/gi, "$1 ***"],
  [/\beyJ[\w-]+\.[\w-]+\.[\w-]*/g, "***"],
  [new RegExp(String.raw`(${secretName})(\\*["']?\s*[=:]\s*)(?:${secretValue})`, "gi"), "$1$2***"],
  [/([?&](?:code|state|ticket|key|sig|otp)=)[^&#\s]+/gi, "$1***"],
  [/[\w.+-]{1,64}@[\w-]+\.[\w.-]+/g, "***"],
  [/(:\/\/)[^\s/@]+@/g, "$1***@"],
];

/** Text for a log: credentials, tokens and mail addresses masked, the home folder shortened, the length bounded. */
export function withoutSecrets(text: string): string {
  let clean = text.length > LONGEST ? `${text.slice(0, LONGEST)}…` : text;
  for (const [pattern, mask] of patterns) clean = clean.replace(pattern, mask);
  return clean.replaceAll(homedir(), "~");
}

/** An address without what it carries: origin, path and the names of its parameters. */
export function addressWithoutContent(address: string): string {
  const url = URL.parse(address);
  if (!url) return "(no address)";
  const names = [...new Set(url.searchParams.keys())].join("&");
  const place = url.host ? `${url.protocol}//${url.host}${url.pathname}` : url.protocol;
  return withoutSecrets(`${place}${names && `?${names}`}`);
}
