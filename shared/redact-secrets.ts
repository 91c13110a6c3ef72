import {
  GIVEN,
  givenPattern,
  KEYS_OF_PARTS,
  PASSWORD_NAMES,
  SECRET_NAMES,
  secretColumns,
  serviceKeysIn,
} from "./known-secrets.ts";
import { quotedValueEnd } from "./quoted-value.ts";

/** What only names something secret where it is shown: sessions of coding agents are known by such a name themselves. */
const SHOWN_NAMES =
  "cookie|jwt|session ?id|phpsessid|connect sid|shared ?access ?signature|(?:db|database|smtp|imap|mail|ftp|http|admin|root|user|redis|mysql|postgres|pg|sudo|proxy|auth) ?pass";
const SECRET_WORDS = [...SECRET_NAMES.map((name) => name.replaceAll(" ", " ?")), SHOWN_NAMES].join("|");
/** Also where several words are written as one. */
const SECRET_KEY = new RegExp(
  `(?:^| )(?:${SECRET_WORDS})(?: |$)|(?:password|passwd|passphrase|secret|authtoken|accesstoken|csrftoken|apikey)(?: |$)`,
  "i",
);

/** Whether a variable of this name would hold a credential: "apiKey" and "db_password", not "tokenizer". */
export const credentialLikeKey = (key: string): boolean =>
  SECRET_KEY.test(key.replace(/([a-z\d])(?=[A-Z])/g, "$1 ").replace(/[^A-Za-z\d]+/g, " "));

/** Stands for a secret. */
export const REDACTED = "[redacted]";

const QUERY = /([?&]([\w.-]{1,80})=)[^&#\s"'`<>]*/g;
const BEARER = /\b(Bearer)\s+(?=\S{0,80}\d|\S{20})[\w+/=.~-]{8,}/gi;
/** Parts of addresses that let whoever has them in. */
const ADDRESS_KEY = /^(?:code|sig|signature|ticket|key|auth|x-(?:amz|goog)-(?:signature|credential))$/i;
/** All of such a line of a request is secret: some have several parts. */
const HEADER =
  /\b((?:proxy-)?authorization|(?:set-)?cookie)(\s{0,8}:\s{0,8})(?=[^\s"'`\\[])(?:="[^"\n]{0,1000}"|[^\n"'`])+/gi;
const NAMED = /([\w.-]{1,80})(?:\\?["'`])?\s{0,8}(?::=|=>|[:=])\s{0,8}/g;
/** What gives itself away without a name. */
const KNOWN = [
  /\beyJ[\w-]{8,2000}\.[\w.-]*/g,
  // Whoever knows such an address writes there.
  /(?<=\bhooks\.slack\.com\/\w{1,20}\/)[\w/-]+/g,
  /(?<=\/api\/webhooks\/\d{5,25}\/)[\w-]+/g,
  /(?<!\d)\d{8,10}:[\w-]{35}\b/g,
  /-----BEGIN [A-Z ]{0,40}PRIVATE KEY-----[^]*?(?:-----END [A-Z ]{0,40}PRIVATE KEY-----|$)/g,
  /(?<=:\/\/)[^\s/:]{0,200}:[^\s/@]{1,200}(?=@)/g,
  // A token in place of a user's name.
  /(?<=:\/\/)[^\s/:@]{20,200}(?=@)/g,
  // In files of markup, and in those that programs read for their passwords.
  /(?<=<(?:password|passwd|secret|token|apiKey|api_key)>)[^<]{1,1000}/gi,
  /(?<=\b(?:key|name)=["'][\w.:-]{0,80}(?:password|passwd|pwd|secret|token|api[_-]?key)(?:[\d_.:-][\w.:-]{0,40})?["']\s{1,8}value=["'])(?!(?:true|false|\d{1,4})["'])[^"'\n]+/gi,
  /(?<=\blogin\s{1,8}\S{1,100}\s{1,8}password\s{1,8})\S+/gi,
  // Words that can also mean something else, where something follows that looks like a secret.
  /(?<=\b(?:pass|auth|otp)["']?\s{0,4}[:=]\s{0,4}["']?)(?=[^\s"',;&]{0,80}\d)[^\s"',;&]{6,}/gi,
  /(?<=(?<![a-z\d])pin["']?\s{0,4}[:=]\s{0,4}["']?)\d{4,12}(?!\w|\.\d)/gi,
  // The name may be one of several in a list, so what follows it has a digit.
  /(?<=["'][\w.-]{0,40}(?:password|passwort|passwd|pwd|passphrase|secret|token|api[_-]?key)["']\s{0,4},\s{0,4}["'])(?!passw(?:or)?d_?\d["'])(?=[^"'\n]{0,80}\d)[^"'\n]{6,}/gi,
  /(?<=\s--(?:pass|auth|key)[ =])(?=\S{0,80}\d)\S{6,}/gi,
  /(?<=\b(?:token|passwd|password|secret|setx \w{1,60})\s{1,4})(?=[\w.+/=-]{0,80}\d)(?=[\w.+/=-]{0,80}[a-z])[\w.+/=-]{20,}/gi,
  // Names of variables are written in plain letters.
  new RegExp(
    `(?<=(?:${PASSWORD_NAMES.filter((name) => /[^a-z]/.test(name)).join("|")})\\s{0,4}[:=]\\s{0,4})\\S+`,
    "gi",
  ),
  KEYS_OF_PARTS,
  // Where no blanks stand between words, all of a sentence could follow.
  /(?<=(?:密码|密碼|口令|パスワード|비밀번호)\s{0,4}(?:[:：=]|是)\s{0,4})(?=[^\s，。、；！？]{0,40}[!-~])[^\s，。、；！？]+/g,
  /(?<=\s-pass(?:in|out)?\s{1,8}pass:)\S+/g,
  // Given to a program behind its option.
  /(?<=\s--?[\w-]{0,40}(?:password|passwd|token|secret|api-?key)[ \t]{1,8}["']?)[^\s"'-][^\s"']*/gi,
  /(?<=\bcurl\b[^\n;|]{0,300}\s(?:-u|--user)[ \t=]{1,8}["']?[^\s:"']{1,100}:)[^\s"']+/g,
];

const GIVEN_SECRETS = GIVEN.map((given) => givenPattern(given));
const COLUMNS = secretColumns();

function columnsIn(text: string): [start: number, end: number][] {
  const heads = new RegExp(COLUMNS.pattern);
  const found: [start: number, end: number][] = [];
  for (let head = heads.exec(text); head; head = heads.exec(text)) {
    const { spans, end } = COLUMNS.read(text, head.index);
    found.push(...spans);
    heads.lastIndex = Math.max(heads.lastIndex, end);
  }
  return found;
}

function without(text: string, secrets: readonly [start: number, end: number][]): string {
  let result = "";
  let at = 0;
  for (const [start, end] of secrets) {
    result += text.slice(at, start) + REDACTED;
    at = end;
  }
  return result + text.slice(at);
}

/** The kind of a secret, in front of the secret itself. */
const SCHEME = /^(?:bearer|basic|digest|token)\s+/i;

/** The text with its secrets masked, for everything that devices and services say and the user can see. */
export function redactConnectorSecretText(value: string | undefined): string {
  if (!value) return "";
  let text = value
    .replace(QUERY, (whole, before: string, name: string) =>
      credentialLikeKey(name) || ADDRESS_KEY.test(name) ? before + REDACTED : whole,
    )
    .replace(HEADER, `$1$2${REDACTED}`)
    .replace(BEARER, `$1 ${REDACTED}`);
  text = without(text, [...serviceKeysIn(text)]);
  for (const secret of KNOWN) text = text.replace(secret, REDACTED);
  for (const pattern of GIVEN_SECRETS)
    text = text.replace(pattern, (whole, secret: string) => whole.slice(0, -secret.length) + REDACTED);
  text = without(text, columnsIn(text));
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
