import { quotedValueEnd } from "./crash-text.ts";

const SECRET_WORDS =
  "secret|token|password|passwd|passphrase|cookie|credentials?|authorization|(?:api|access|private) ?key";
const SECRET_KEY = new RegExp(`(?:^| )(?:${SECRET_WORDS})(?: |$)`, "i");

/** Whether a variable of this name would hold a credential: "apiKey" and "db_password", not "tokenizer". */
export const credentialLikeKey = (key: string): boolean =>
  SECRET_KEY.test(key.replace(/([a-z\d])(?=[A-Z])/g, "$1 ").replace(/[^A-Za-z\d]+/g, " "));

/** Stands for a secret. */
export const REDACTED = "[redacted]";

const QUERY = /([?&]([\w.-]{1,80})=)[^&#\s"'`<>]*/g;
const BEARER = /\b(Bearer)\s+(?=\S{0,80}\d|\S{20})[\w+/=.~-]{8,}/gi;
const NAMED = /([\w.-]{1,80})(?:\\?["'`])?\s{0,8}[:=]\s{0,8}/g;
/** What gives itself away without a name. */
const KNOWN = [
  /\beyJ[\w-]{8,2000}\.[\w.-]*/g,
  /\b(?:sk|pk|rk|ghp|gho|ghs|glpat|xox[abprs]|AKIA)[-_]?[A-Za-z\d_-]{16,}/g,
  /-----BEGIN [A-Z ]{0,40}PRIVATE KEY-----[^]*?(?:-----END [A-Z ]{0,40}PRIVATE KEY-----|$)/g,
  /(?<=:\/\/)[^\s/:@]{0,200}:[^\s/@]{1,200}(?=@)/g,
  // Given to a program behind its option.
  /(?<=\s--?[\w-]{0,40}(?:password|passwd|token|secret|api-?key)[ \t]{1,8}["']?)[^\s"'-][^\s"']*/gi,
  /(?<=\bcurl\b[^\n;|]{0,300}\s(?:-u|--user)[ \t=]{1,8}["']?[^\s:"']{1,100}:)[^\s"']+/g,
];

/** The kind of a secret, in front of the secret itself. */
const SCHEME = /^(?:bearer|basic|digest|token)\s+/i;

/** The text with its secrets masked, for everything that devices and services say and the user can see. */
export function redactConnectorSecretText(value: string | undefined): string {
  if (!value) return "";
  let text = value
    .replace(QUERY, (whole, before: string, name: string) => (credentialLikeKey(name) ? before + REDACTED : whole))
    .replace(BEARER, `$1 ${REDACTED}`);
  for (const secret of KNOWN) text = text.replace(secret, REDACTED);
  return withoutNamedSecrets(text)
    .replaceAll(/\[redacted\](?:\s+\[redacted\])+/g, REDACTED)
    .replaceAll(/\[redacted\]\]+/g, REDACTED);
}

function withoutNamedSecrets(text: string): string {
  const named = new RegExp(NAMED);
  let result = "";
  let at = 0;
  for (let found = named.exec(text); found; found = named.exec(text)) {
    const start = named.lastIndex;
    if (!credentialLikeKey(found[1] ?? "")) continue;
    const scheme = SCHEME.exec(text.slice(start, start + 16))?.[0] ?? "";
    const end = quotedValueEnd(text, start + scheme.length);
    if (end === start) continue;
    // The quotes stay, so that what stands around the secret still reads as it did.
    const secret = text.slice(start, end);
    const open = /^\\?["'`]/.exec(secret)?.[0] ?? "";
    const close = /\\?["'`]$/.exec(secret.slice(open.length))?.[0] ?? "";
    result += text.slice(at, start) + open + REDACTED + close;
    at = end;
    named.lastIndex = end;
  }
  return result + text.slice(at);
}
