/** Finds the files that agents name in their replies. */
const ROOT = "/(?:data/agents|volume1/agents/data|volume1/subvol/agents/data)/";
// Bare paths end at a blank or at punctuation that no list of files would keep in a name.
const BARE = "[^\\s\\\\`'\"<>|*?,;，。；：！？、（）【】《》“”\\p{Cc}]{1,1024}";
const WITH_SPACES = '[^\\r\\n\\\\`"<>|*?\\p{Cc}]{1,1024}';
const ENDING = "\\.[A-Za-z0-9]{1,12}";
const NOT_WITHIN_A_PATH = "(?<![\\w/\\\\.~%-])";

const ABSOLUTE = `${NOT_WITHIN_A_PATH}${ROOT}${BARE}${ENDING}(?![\\w/\\\\-])`;
const RELATIVE = `${NOT_WITHIN_A_PATH}output/${BARE}${ENDING}(?![\\w/\\\\-])`;
const ABSOLUTE_AGENT_FILE_PATH_PATTERN = new RegExp(ABSOLUTE, "gu");
const RELATIVE_OUTPUT_FILE_PATH_PATTERN = new RegExp(RELATIVE, "gu");
const ANY_AGENT_FILE_PATH = new RegExp(`${ABSOLUTE}|${RELATIVE}`, "gu");
const ABSOLUTE_AGENT_FILE_PATH_WITH_SPACES_PATTERN = new RegExp(`^${ROOT}${WITH_SPACES}${ENDING}$`, "u");
const RELATIVE_OUTPUT_FILE_PATH_WITH_SPACES_PATTERN = new RegExp(`^output/${WITH_SPACES}${ENDING}$`, "u");

const AGENT_ROOT = new RegExp(ROOT, "g");
const PATH_START = /(?:^|\s)(?:output\/|(?:\.{1,2}[/\\])+|~[/\\]|[/\\]{1,2}|[a-z]:[/\\]|[a-z][a-z\d+.-]*:\/\/)/gi;

const CODE_SPAN = "(?<!`)(`+)(?!`)(.*?)(?<!`)\\1(?!`)";
// The second half alone closes a link around a picture.
const LINK = "(?:!?\\[[^\\]\\r\\n]{0,1000})?\\]\\([^)\\r\\n]{0,2000}\\)";
const PROTECTED_MARKDOWN_LINE_SEGMENT = new RegExp(`${CODE_SPAN}|${LINK}`, "g");

const ofAgent = (agentId: string, relative: string) => `/data/agents/${agentId}/${relative}`;
const blank = ({ length }: string) => " ".repeat(length);

export type Fence = { char: string; length: number } | null;

export function scanFenceLine(line: string, fence: Fence): { protected: boolean; nextFence: Fence } {
  const [, run = "", rest = ""] = /^ {0,3}(`{3,}|~{3,})(.*)$/s.exec(line) ?? [];
  if (!fence) return { protected: run !== "", nextFence: run ? { char: run[0]!, length: run.length } : null };
  const closes = run[0] === fence.char && run.length >= fence.length && /^[ \t]*\r?$/.test(rest);
  return { protected: true, nextFence: closes ? null : fence };
}

/** Inside a tag, with the quote that is open there; null outside. */
export type TagState = { quote: string | null } | null;

/** Blanks tags, which may go on in the next line, so that addresses in them don't count. Positions stay. */
export function maskHTMLTags(line: string, initial: TagState): { masked: string; nextState: TagState } {
  if (!initial && !line.includes("<")) return { masked: line, nextState: null };
  let state = initial;
  let masked = "";
  for (let at = 0; at < line.length; at++) {
    const char = line[at]!;
    if (!state) {
      if (char === "<" && /[a-z!/?]/i.test(line[at + 1] ?? "")) state = { quote: null };
      masked += state ? " " : char;
      continue;
    }
    masked += " ";
    if (state.quote) state = char === state.quote ? { quote: null } : state;
    else if (char === '"' || char === "'") state = { quote: char };
    else if (char === ">") state = null;
  }
  return { masked, nextState: state };
}

/** A code span may hold a file name with blanks, but only if it holds nothing else. */
export function codeSpanCandidate(raw: string, agentId?: string): string | undefined {
  const span = raw.trim();
  if (span.match(PATH_START)?.length !== 1) return undefined;
  const roots = span.match(AGENT_ROOT)?.length ?? 0;
  if (roots === 1 && ABSOLUTE_AGENT_FILE_PATH_WITH_SPACES_PATTERN.test(span)) return span;
  if (agentId && roots === 0 && RELATIVE_OUTPUT_FILE_PATH_WITH_SPACES_PATTERN.test(span)) return ofAgent(agentId, span);
  return undefined;
}

/** The agent's files that a reply names, in the order in which they are found; one may come twice. */
export function extractArtifactAgentFilePaths(text: string, agentId?: string): string[] {
  const paths: string[] = [];
  let fence: Fence = null;
  let tag: TagState = null;
  for (const raw of text.split("\n")) {
    const scanned = scanFenceLine(raw, fence);
    fence = scanned.nextFence;
    if (scanned.protected) continue;
    const { masked, nextState } = maskHTMLTags(raw, tag);
    // No tag goes on beyond a blank line. What has no end by then was none, as in "a <b".
    tag = raw.trim() ? nextState : null;

    const outside = masked.replace(PROTECTED_MARKDOWN_LINE_SEGMENT, (segment, _ticks, span?: string) => {
      const path = span === undefined ? undefined : codeSpanCandidate(span, agentId);
      if (path) paths.push(path);
      return blank(segment);
    });
    // Relative paths are looked for in what remains, or one would start again inside an absolute path.
    const rest = outside.replace(ABSOLUTE_AGENT_FILE_PATH_PATTERN, (path) => {
      paths.push(path);
      return blank(path);
    });
    if (!agentId) continue;
    for (const [relative] of rest.matchAll(RELATIVE_OUTPUT_FILE_PATH_PATTERN)) paths.push(ofAgent(agentId, relative));
  }
  return paths;
}

/** Turns bare paths into inline code, which the page shows as a link to the file. */
export function wrapAgentFilePaths(text: string, agentId?: string): string {
  let fence: Fence = null;
  const bare = agentId ? ANY_AGENT_FILE_PATH : ABSOLUTE_AGENT_FILE_PATH_PATTERN;
  const wrapBare = (between: string) => {
    // A lone mark, as in "it`s", would take the first of ours for its other half.
    const mark = between.includes("`") ? "``" : "`";
    return between.replace(
      bare,
      (path) => mark + (agentId && !path.startsWith("/") ? ofAgent(agentId, path) : path) + mark,
    );
  };
  return text
    .split("\n")
    .map((line) => {
      const scanned = scanFenceLine(line, fence);
      fence = scanned.nextFence;
      if (scanned.protected) return line;
      let wrapped = "";
      let from = 0;
      for (const segment of line.matchAll(PROTECTED_MARKDOWN_LINE_SEGMENT)) {
        wrapped += wrapBare(line.slice(from, segment.index)) + segment[0];
        from = segment.index + segment[0].length;
      }
      return wrapped + wrapBare(line.slice(from));
    })
    .join("\n");
}
