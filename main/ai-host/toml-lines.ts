/** Finds tables in a TOML file as whole lines, so that everything else in it can stay exactly as it is. */

export const SECTION_KEYS = ["mcp_servers", "quarn"] as const;
export const SECTION_NAME = SECTION_KEYS.join(".");

const isBlank = (character: string | undefined) => character === " " || character === "\t";
const BARE = /[A-Za-z0-9_-]+/y;
const ESCAPES: Record<string, string> = { n: "\n", t: "\t" };

/** Reads keys with dots between them. Undefined when there are none. */
export function scanKeyPath(text: string, from: number): { keys: string[]; end: number } | undefined {
  const keys: string[] = [];
  for (let at = from; ; at++) {
    while (isBlank(text[at])) at++;
    const quote = text[at];
    if (quote === '"' || quote === "'") {
      let key = "";
      for (at++; text[at] !== quote; at++) {
        if (at >= text.length) return undefined;
        const isEscaped = quote === '"' && text[at] === "\\";
        const character = text[isEscaped ? ++at : at] ?? "";
        key += isEscaped ? (ESCAPES[character] ?? character) : character;
      }
      keys.push(key);
      at++;
    } else {
      BARE.lastIndex = at;
      const [key] = BARE.exec(text) ?? [];
      if (!key) return undefined;
      keys.push(key);
      at += key.length;
    }
    while (isBlank(text[at])) at++;
    if (text[at] !== ".") return { keys, end: at };
  }
}

export type TableHeader = { keys: string[]; isArray: boolean };

export function tableHeaderOf(line: string): TableHeader | undefined {
  const begin = /^[ \t]*\[(\[?)/.exec(line);
  if (!begin) return undefined;
  const isArray = begin[1] === "[";
  const path = scanKeyPath(line, begin[0].length);
  const close = isArray ? "]]" : "]";
  if (!path || !line.startsWith(close, path.end)) return undefined;
  const rest = line.slice(path.end + close.length).trim();
  return rest === "" || rest.startsWith("#") ? { keys: path.keys, isArray } : undefined;
}

/** For each line, whether it begins outside of every text and value that spans several lines. */
export function topLevelLines(text: string): boolean[] {
  let long: '"""' | "'''" | undefined;
  let depth = 0;
  return text.split("\n").map((line) => {
    const isTop = !long && depth === 0;
    for (let at = 0; at < line.length; at++) {
      const three = line.slice(at, at + 3);
      const character = line[at];
      if (long) {
        if (three === long) {
          long = undefined;
          at += 2;
        } else if (long === '"""' && character === "\\") at++;
      } else if (three === '"""' || three === "'''") {
        long = three;
        at += 2;
      } else if (character === "#") break;
      else if (character === '"' || character === "'") {
        for (at++; at < line.length && line[at] !== character; at++) if (character === '"' && line[at] === "\\") at++;
      } else if (character === "[" || character === "{") depth++;
      else if (character === "]" || character === "}") depth--;
    }
    depth = Math.max(0, depth);
    return isTop;
  });
}

export type Section = { start: number; end: number };

/**
 * The lines of our table and of those below it, which may stand apart. What stands right above the next table belongs to
 * that one. Nothing is found where our own table isn't written out.
 */
export function findSections(lines: readonly string[]): Section[] {
  const isTop = topLevelLines(lines.join("\n"));
  const headers = lines.map((line, at) => (isTop[at] ? tableHeaderOf(line) : undefined));
  const isOurs = ({ keys }: TableHeader) => SECTION_KEYS.every((key, at) => keys[at] === key);
  const isTable = (header: TableHeader | undefined) =>
    header !== undefined && !header.isArray && header.keys.length === SECTION_KEYS.length && isOurs(header);
  if (!headers.some(isTable)) return [];
  const sections: Section[] = [];
  for (let start = 0; start < lines.length; start++) {
    const header = headers[start];
    if (!header || !isOurs(header)) continue;
    const next = headers.findIndex((other, at) => at > start && other !== undefined && !isOurs(other));
    let end = next < 0 ? lines.length : next;
    while (end > start + 1 && isTop[end - 1] && /^\s*(#.*)?$/.test(lines[end - 1] ?? "")) end--;
    sections.push({ start, end });
    start = end - 1;
  }
  return sections;
}

// oxlint-disable-next-line no-control-regex
const CONTROL = /[\u0000-\u001f\u007f]/g;

/** Between single quotes where that says it as it is, which keeps the paths of Windows readable. */
export function tomlPath(value: string): string {
  // oxlint-disable-next-line no-control-regex
  if (!/['\u0000-\u0008\u000a-\u001f\u007f]/.test(value)) return `'${value}'`;
  const known: Record<string, string> = { "\n": "\\n", "\r": "\\r", "\t": "\\t" };
  const quoted = value.replaceAll("\\", "\\\\").replaceAll('"', '\\"');
  const escaped = (character: string) =>
    known[character] ?? `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`;
  return `"${quoted.replace(CONTROL, escaped)}"`;
}
