import { GIVEN, givenPattern, PASSWORD_NAMES, SECRET_NAMES, secretColumns } from "#shared/known-secrets.ts";
import { nothing, type Rule } from "./rule.ts";

const WORDS = new Set([
  "true",
  "false",
  "null",
  "none",
  "undefined",
  "string",
  "number",
  "required",
  "optional",
  "changeme",
]);
/** Letters beyond ASCII, as their bytes. */
const inBytes = (text: string) => Buffer.from(text).toString("latin1");
const IS_PASSWORD = new RegExp(`${PASSWORD_NAMES.map(inBytes).join("|")}|^pass`, "i");
/** Where a program takes it from is no secret. */
export const FROM_ELSEWHERE = /^(?:process\.env|os\.environ|import\.meta|env\.|secrets\.|config\.|\$)/;

/** Whether what a name of this kind is given can be the secret itself. */
function looksSecret(value: string, lead: string): boolean {
  if (/^[\d.+-]*$/.test(value) || /^\*+$/.test(value) || WORDS.has(value.toLowerCase())) return false;
  if (FROM_ELSEWHERE.test(value)) return false;
  if (IS_PASSWORD.test(lead)) return value.length >= 4;
  return value.length >= 12 && /\d/.test(value) && /[A-Za-z]/.test(value);
}

const NAMES = SECRET_NAMES.map((name) => inBytes(name).replaceAll(" ", "[_ -]?")).join("|");
const ASSIGNED = new RegExp(
  String.raw`(?:${NAMES}|auth[_-]?key|key[_-]?data|(?<=_)pass|(?<=[_"])auth(?=\W))([\w-]{0,32})(?:\\{0,8}["'\`])?\]?[ \t]{0,8}(?::=|=>|[:=])[ \t]{0,8}((?:\\{0,8}["'\`])?)(?:(?:bearer|basic|token|apikey)[ ]{1,4})?([^\s"'\`\\,;<>(){}[\]]{1,4096})`,
  "gi",
);
const MOST_QUOTED = 256;
/** With more words it is a sentence about passwords. */
const MOST_WORDS = 6;

/**
 * Where a quoted text ends. Every time that a text was stored in another, its quotes got more backslashes: as many as
 * before the opening one end it, and those of more may stand inside.
 */
function quotedEnd(text: string, from: number, opening: string): number | undefined {
  const quote = opening.at(-1);
  const outside = opening.length - 1;
  for (let at = from; at < from + MOST_QUOTED; at++) {
    const begin = at;
    while (text[at] === "\\") at++;
    if (at >= text.length || text[at] === "\n" || text[at] === "\r") return undefined;
    if (text[at] !== quote) continue;
    let backslashes = at - begin;
    // What this text itself stands in ends here.
    if (backslashes < outside) return undefined;
    for (let level = outside; level > 0; level >>= 1) backslashes >>= 1;
    if (backslashes % 2 === 0) return at - outside;
  }
  return undefined;
}

/** Whatever is given to something that is called a secret. */
export const assignment: Rule = {
  pattern: ASSIGNED,
  find: (match, text) => {
    const [whole, suffix = "", opening = "", value = ""] = match;
    // "tokenizer" is another word; "tokens" and "token_value" aren't.
    if (/^[a-z]/.test(suffix) && !/^s(?![a-z])/.test(suffix)) return nothing;
    const lead = whole.slice(0, whole.length - value.length);
    const end = match.index + whole.length;
    const start = end - value.length;
    const closing = opening ? quotedEnd(text, start, opening) : undefined;
    if (closing !== undefined && closing > end) {
      const quoted = text.slice(start, closing);
      const words = quoted.split(/\s+/).length;
      if (words === 1 || (IS_PASSWORD.test(lead) && words <= MOST_WORDS))
        return looksSecret(quoted, lead) ? { spans: [[start, closing]] } : nothing;
      if (IS_PASSWORD.test(lead)) return nothing;
    }
    // "setPassword = useState()" is a call.
    if (!opening && /^[A-Za-z_.]+$/.test(value) && /[(<]/.test(text[end] ?? "")) return nothing;
    return looksSecret(value, lead) ? { spans: [[start, end]] } : nothing;
  },
};

/** "OPENAI_KEY=…". Other things are called keys, too, so it has to look like one. */
export const environmentKey: Rule = {
  pattern: /[A-Z]_KEY(?:\\{0,8}["'`])?\]?[ ]{0,4}[:=][ ]{0,4}(?:\\{0,8}["'`])?([\w+/=-]{20,512})/g,
  hint: "_KEY",
  find: (match) => {
    const [whole, value = ""] = match;
    const end = match.index + whole.length;
    const isMixed = /\d/.test(value) && /[a-z]/.test(value) && /[A-Z]/.test(value);
    return isMixed || /^[\da-f]{32,}$/.test(value) ? { spans: [[end - value.length, end]] } : nothing;
  },
};

/** "--password hunter2" */
export const option: Rule = {
  pattern:
    /--(?:[a-z]{1,16}-){0,3}(?:password|passwd|pass|token|secret|key)[ ]{1,4}(?:\\{0,8}["'`])?([^\s"'`\\,;<>(){}[\]-][^\s"'`\\,;<>(){}[\]]{5,4095})/g,
  hint: "--",
  find: (match) => {
    const [whole, value = ""] = match;
    const end = match.index + whole.length;
    const isSecret = /\d/.test(value) && /[A-Za-z]/.test(value) && !/^[./~$]/.test(value);
    return isSecret ? { spans: [[end - value.length, end]] } : nothing;
  },
};

/** "curl -u name:password", "sshpass -p password", and the lines of a file with logins. */
export const login: Rule = {
  pattern:
    /(?:curl[^\n]{0,400}?[ ](?:-u|--user)[ =]{0,4}(?:\\{0,8}["'`])?[^\s:"'`\\]{1,128}:|sshpass[ ]{1,4}-p[ ]{0,4}(?:\\{0,8}["'`])?|login[ \t]{1,4}[^\s\\]{1,128}(?:\s|\\{1,8}[nrt]){1,8}password[ \t]{1,4})([^\s"'`\\]{4,256})/g,
  find: (match) => {
    const [whole, value = ""] = match;
    const end = match.index + whole.length;
    return looksSecret(value, "password") ? { spans: [[end - value.length, end]] } : nothing;
  },
};

/** "<password>hunter2</password>" */
export const element: Rule = {
  pattern: /<(password|passphrase|secret|token|apiKey|privateKey)>([^\s<>"\\]{4,4096})<\//gi,
  hint: "</",
  find: (match) => {
    const [whole, name = "", value = ""] = match;
    const end = match.index + whole.length - 2;
    return looksSecret(value, name) ? { spans: [[end - value.length, end]] } : nothing;
  },
};

/** Each value of a request's cookies that is long enough to be somebody's session. */
export const cookie: Rule = {
  pattern: /[Cc]ookie(?:\\{0,8}["'`])?[ ]{0,4}:[ ]{0,4}(?:\\{0,8}["'`])?([^\r\n"'`\\]{12,4096})/g,
  hint: "ookie",
  find: (match) => {
    const [whole, value = ""] = match;
    const begin = match.index + whole.length - value.length;
    const pairs = value.matchAll(/=([^;=\s]{12,4096}={0,2})/g);
    const secrets = [...pairs].filter(([, given = ""]) => looksSecret(given, ""));
    return { spans: secrets.map(({ index, 0: pair }) => [begin + index + 1, begin + index + pair.length]) };
  },
};

/** The word for a password in Chinese, byte by byte, with what stands between it and the password. */
export const chinesePassword: Rule = {
  pattern: /\xe5\xaf\x86\xe7\xa0\x81(?:\xe6\x98\xaf|\xef\xbc\x9a|[:=])[ ]{0,4}([!#-&(-[\]-_a-~]{4,64})/g,
  find: (match) => {
    const [whole, value = ""] = match;
    const end = match.index + whole.length;
    return looksSecret(value, "password") ? { spans: [[end - value.length, end]] } : nothing;
  },
};

/** Passwords in usual commands and sentences. */
export const given: readonly Rule[] = GIVEN.map((one) => ({
  pattern: givenPattern(one, inBytes),
  find: (match) => {
    const [whole, value = ""] = match;
    const end = match.index + whole.length;
    return looksSecret(value, "password") ? { spans: [[end - value.length, end]] } : nothing;
  },
}));

const columns = secretColumns(inBytes);
/** What stands in a table below "password". */
export const column: Rule = {
  pattern: columns.pattern,
  hint: "|",
  find: ({ index }, text) => {
    const { spans, end } = columns.read(text, index);
    return { spans: spans.filter(([from, to]) => looksSecret(text.slice(from, to), "password")), resume: end };
  },
};
