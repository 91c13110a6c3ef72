/**
 * What secrets look like. Logs, reports, the memory's days, sessions of coding agents and the rights to files all read this
 * table, each in its own way: a new line here counts for all of them.
 */

export type KeyShape = {
  /** The fewest letters behind the beginning. */
  least: number;
  /** How many a whole one has. With fewer it needs a digit, or it may be words. */
  whole?: number;
  /** What comes behind these isn't part of it. */
  most?: number;
  /** It has no others than these. */
  letters?: RegExp;
};

const HEX = /^[\da-f]+$/i;

const kinds = (shape: KeyShape, beginnings: string) =>
  Object.fromEntries(beginnings.split(" ").map((beginning) => [beginning, shape]));

/** Keys of services say by their beginning whose they are. */
export const SERVICE_KEYS: Readonly<Record<string, KeyShape>> = {
  // Of AI: Groq, xAI, Perplexity, Tavily, Hugging Face, Replicate, Fireworks.
  ...kinds({ least: 20, whole: 40 }, "sk- rk- gsk_ xai- pplx- tvly- hf_ r8_ fw_"),
  // Of money and shops.
  ...kinds({ least: 20 }, "sk_live_ sk_test_ rk_live_ rk_test_ pk_live_ pk_test_ whsec_ shpat_ shpss_ shpca_"),
  // Of code and packages.
  ...kinds({ least: 20 }, "github_pat_ glpat- gldt- glrt- glptt- dckr_pat_ pypi-"),
  ...kinds({ least: 20, whole: 36 }, "ghp_ gho_ ghu_ ghs_ ghr_ npm_"),
  // Of clouds: DigitalOcean, Google, Vault, Terraform, Doppler, Supabase, Databricks, Vercel, Tailscale, Cloudflare.
  ...kinds({ least: 20 }, "dop_v1_ ya29. GOCSPX- hvs. atlasv1. dp.pt. dp.st. dp.sa. sbp_ sb_secret_ tskey-"),
  ...kinds({ least: 20 }, "vercel_blob_rw_ vcp_ vci_ vca_ vcr_ vck_ cfut_ cfat_ cfk_"),
  ...kinds({ least: 20 }, "1//0"),
  ...kinds({ least: 16, most: 16, letters: /^[A-Z\d]+$/ }, "AKIA ASIA"),
  ...kinds({ least: 20, whole: 35, most: 35 }, "AIza"),
  ...kinds({ least: 32, letters: HEX }, "dapi"),
  // Of messages and letters: Slack, SendGrid, Twilio, Mailgun.
  ...kinds({ least: 10 }, "xoxa- xoxb- xoxe- xoxe. xoxo- xoxp- xoxr- xoxs- xapp-"),
  ...kinds({ least: 16 }, "SG."),
  ...kinds({ least: 32, letters: HEX }, "SK key-"),
  // Of tools: Linear, Notion, Sentry, Figma, Atlassian, Postman, Grafana.
  ...kinds({ least: 20 }, "lin_api_ ntn_ sntrys_ sntryu_ figd_ ATATT3 ATCTT3 ATBB PMAK- glsa_ glc_ eyJrIjoi"),
  "AGE-SECRET-KEY-1": { least: 50 },
};

export function isServiceKey({ least, whole = least, letters }: KeyShape, key: string): boolean {
  if (key.length < least) return false;
  if (letters) return letters.test(key.slice(0, least));
  return key.length >= whole || /\d/.test(key);
}

/** Keys without a beginning of their own: of bots in Discord, and of Cloudflare's certificates. */
export const KEYS_OF_PARTS =
  /(?<![\w-])(?:[MNO][\w-]{23,27}\.[\w-]{6}\.[\w-]{27,40}|v1\.0-[\da-f]{24}-[\da-f]{100,200})(?![\w-])/g;

const escaped = (text: string) => text.replaceAll(/[.+]/g, "\\$&");
const BEGINNING = new RegExp(
  `(?<![A-Za-z\\d])(?:${Object.keys(SERVICE_KEYS)
    .toSorted((a, b) => b.length - a.length)
    .map(escaped)
    .join("|")})`,
  "g",
);
const LETTERS = /[\w-]{0,2000}/y;
const FURTHER_PARTS = /(?:\.[\w-]{1,2000}){0,8}/y;

/** Where services' keys stand in a text. */
export function* serviceKeysIn(text: string): Generator<[start: number, end: number]> {
  const endOf = (pattern: RegExp, from: number) => {
    pattern.lastIndex = from;
    return from + (pattern.exec(text)?.[0].length ?? 0);
  };
  const beginnings = new RegExp(BEGINNING);
  for (let found = beginnings.exec(text); found; found = beginnings.exec(text)) {
    const [beginning] = found;
    const from = found.index + beginning.length;
    const end = endOf(LETTERS, from);
    if (!isServiceKey(SERVICE_KEYS[beginning]!, text.slice(from, end))) continue;
    beginnings.lastIndex = beginning.endsWith(".") ? endOf(FURTHER_PARTS, end) : end;
    yield [found.index, beginnings.lastIndex];
  }
}

/** With more than its frame, which texts about keys show, too. */
const PRIVATE_KEY = /-----BEGIN [A-Z ]{0,40}PRIVATE KEY(?: BLOCK)?-----[^-]{1,300}?[A-Za-z\d+/]{40}/;

/** Whether a text has a key in it that is known by its own form, whatever stands around it. */
export const holdsKey = (text: string): boolean =>
  !serviceKeysIn(text).next().done || new RegExp(KEYS_OF_PARTS, "").test(text) || PRIVATE_KEY.test(text);

/** What is called so holds a secret: in settings, programs, tables and messages. Blanks stand for any sign between words. */
export const PASSWORD_NAMES = [
  "password",
  "passwd",
  "passphrase",
  "passcode",
  "pwd",
  "passwort",
  "kennwort",
  "contraseña",
  "mot de passe",
];
export const SECRET_NAMES = [
  ...PASSWORD_NAMES,
  "secret",
  "token",
  "credential",
  "credentials",
  "authorization",
  ...["api", "access", "account", "secret", "private", "signing", "encryption", "master", "subscription"].map(
    (whose) => `${whose} key`,
  ),
];

export type Given = {
  /** What stands right before the secret, or before its quotes. */
  before: string;
  /** What has to follow it. */
  after?: string;
  /** It only counts in quotes. */
  isQuoted?: true;
  /** Words can stand there, too: it needs a digit or a sign. */
  isMixed?: true;
};

/** The rest of a command, also as it is stored in another text. */
const REST = String.raw`(?:[^\n;|\\]|\\{1,8}["']){0,200}?`;
const CLOSED = String.raw`(?:\\{0,8}["'])?`;
const anyName = PASSWORD_NAMES.join("|");

/** Usual commands and sentences that have a password in them. */
export const GIVEN: readonly Given[] = [
  { before: String.raw`\b(?:mysql|mysqldump|mysqladmin|mysqlimport|mariadb|mariadb-dump|mycli)\b${REST}\s-p` },
  { before: String.raw`\bsshpass\s{1,4}-p ?` },
  { before: String.raw`\blogin\b${REST}\s-p ?` },
  { before: String.raw`\bredis-cli\b${REST}\s-a ` },
  {
    before: String.raw`\b(?:echo|printf)\s{1,4}(?:-\w{1,3}\s{1,4})?`,
    after: String.raw`${CLOSED}\s{0,4}\|\s{0,4}sudo\b[^\n|]{0,60}?\s-\w{0,8}S`,
  },
  { before: String.raw`\bsudo\b(?=${REST}\s-\w{0,8}S\b)${REST}<<<\s{0,4}` },
  {
    before: String.raw`\bidentified\s{1,4}(?:with\s{1,4}\S{1,60}\s{1,4})?by\s{1,4}(?:password\s{1,4})?`,
    isQuoted: true,
  },
  { before: String.raw`(?<![\w-])pass(?:\\{0,8}["'])?\s{0,4}[:=]\s{0,4}`, isQuoted: true, isMixed: true },
  {
    before: String.raw`\b(?:${anyName})(?:\s{1,4}[a-z]{1,20}){0,5}?\s{1,4}(?:is|was|ist|war|lautet|es|est|era):?\s{1,4}`,
    isMixed: true,
  },
];

const [QUOTE, MIXED] = [String.raw`\\{0,8}["'\`]`, String.raw`(?=[^\s"'\`\\]{0,60}[\d!#$%&*])`];

/**
 * Finds such a password as its first group, at the end of the match. Sessions are read byte by byte, so that letters beyond
 * ASCII have to be looked for as their bytes.
 */
export const givenPattern = ({ before, after, isQuoted, isMixed }: Given, inBytes = (text: string) => text): RegExp =>
  new RegExp(
    [
      inBytes(before),
      isQuoted ? QUOTE : `(?:${QUOTE})?`,
      isMixed ? MIXED : "",
      String.raw`([^\s"'\`\\<>|]{4,256})`,
      after ? `(?=${after})` : "",
    ].join(""),
    "gi",
  );

/** Each time that a text was stored in another, its breaks got more backslashes. */
const LINE_END = /\r?\n|(?:\\{1,32}r)?\\{1,32}n/g;
/** What stands below the head of a table that is drawn with letters. Lists of fields look like one, and have no such line. */
const isBelowHead = (line: string) => line.includes("--") && /^[\s|+:=-]*$/.test(line);
const [MOST_ROWS, LONGEST_ROW] = [200, 4000];

type Table = { spans: [start: number, end: number][]; end: number };

/** Finds columns with secrets: `pattern` one of their heads, `read` all that stands below the heads of that line. */
export function secretColumns(inBytes = (text: string) => text) {
  const anyOf = (names: readonly string[]) => names.map((name) => inBytes(name).replaceAll(" ", "[_ -]?")).join("|");
  const blank = String.raw`[ \t*]{0,20}`;
  const isHead = new RegExp(`^${blank}(?:${anyOf(SECRET_NAMES)})${blank}$`, "i");
  const isPassword = new RegExp(anyOf(PASSWORD_NAMES), "i");
  const pattern = new RegExp(String.raw`(?<=[|\n]|\\n)${blank}(?:${anyOf(SECRET_NAMES)})${blank}(?=[|\r\n\\])`, "gi");
  const read = (text: string, at: number): Table => {
    const before =
      text
        .slice(Math.max(0, at - LONGEST_ROW), at)
        .split(/\n|\\n|"/)
        .at(-1) ?? "";
    const lineEnd = new RegExp(LINE_END);
    lineEnd.lastIndex = at;
    let end = lineEnd.exec(text)?.index ?? text.length;
    const heads = text.slice(at - before.length, Math.min(end, at + LONGEST_ROW)).split("|");
    const spans: Table["spans"] = [];
    for (let row = 0; row < MOST_ROWS && lineEnd.lastIndex > 0; row++) {
      const start = lineEnd.lastIndex;
      const next = lineEnd.exec(text)?.index ?? text.length;
      const line = text.slice(start, Math.min(next, start + LONGEST_ROW));
      if (row === 0 ? heads.length < 2 || !isBelowHead(line) : !line.includes("|")) break;
      end = next;
      let from = start;
      for (const [column, cell] of line.split("|").entries()) {
        const head = heads[column] ?? "";
        const [, lead = "", secret = ""] = /^([ \t]*)([^\s"'`\\<>]{4,256})[ \t]*(?:$|\\*["'])/.exec(cell) ?? [];
        const isMixed = secret.length >= 12 && /\d/.test(secret) && /[A-Za-z]/.test(secret);
        const isSecret = isPassword.test(head) ? /[^-+:=*]/.test(secret) : isMixed;
        if (isHead.test(head) && isSecret) spans.push([from + lead.length, from + lead.length + secret.length]);
        from += cell.length + 1;
      }
    }
    // Behind the last one another text may begin in the same line.
    return { spans, end: spans.at(-1)?.[1] ?? end };
  };
  return { pattern, read };
}
