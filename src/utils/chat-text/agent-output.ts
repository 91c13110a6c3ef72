import { extractArtifactAgentFilePaths } from "../agent-file-paths.ts";
import { FileType } from "#shared/device-files.ts";
import { inferFileType } from "../device-files/kinds.ts";
import { AGENT_ROOTS } from "../device-files/labels.ts";
import type { ProducedFile } from "./produced-files-view.ts";

const INLINE_IMAGE_SCAN_MAX_CHARS = 20_000;
const INLINE_IMAGE_RENDER_LIMIT = 4;
const TRAILING_REFERENCE_SCAN_MAX_CHARS = 20_000;
const PRODUCED_MEDIA_REFERENCE_LIMIT = 50;

/** The path counts as it is written: one that climbs anywhere is refused, not resolved. */
export function isAgentOutputArtifactPath(path: string, agentId: string | undefined): boolean {
  if (!path.startsWith("/") || !agentId || path.includes("\0")) return false;
  if (path.split(/[/\\]/).some((segment) => segment === "." || segment === "..")) return false;
  const key = agentFileKey(path);
  const [, owner, folder, ...inside] = key.split("/");
  // Outside of the agents' folders the key is the path itself.
  return key !== path && owner === agentId && folder === "output" && inside.some(Boolean);
}

/** The same for one file of an agent, whichever path the device or the agent has for the folder of all agents. */
export function agentFileKey(path: string): string {
  const root = AGENT_ROOTS.find((one) => path.startsWith(`${one}/`));
  return root ? path.slice(root.length) : path;
}

export function extractInlineImageArtifactPaths(content: string, agentId: string | undefined): string[] {
  // While a reply streams this is asked for each of its words.
  if (!agentId || !content.includes("output")) return [];
  const found = extractArtifactAgentFilePaths(content.slice(-INLINE_IMAGE_SCAN_MAX_CHARS), agentId)
    .map((path) => path.trim())
    .filter((path) => isAgentOutputArtifactPath(path, agentId) && inferFileType(path) === FileType.Image);
  const seen = new Set<string>();
  const isNew = (path: string) => !seen.has(agentFileKey(path)) && seen.add(agentFileKey(path));
  return found.filter(isNew).slice(0, INLINE_IMAGE_RENDER_LIMIT);
}

/** The text without what names, at the end of its lines, a picture or film that a card below it shows. */
export function stripTrailingProducedMediaReferences(
  content: string,
  files: ProducedFile[],
  agentId: string | undefined,
): string {
  if (!content || !agentId || content.length > TRAILING_REFERENCE_SCAN_MAX_CHARS) return content;
  const references = files.slice(0, PRODUCED_MEDIA_REFERENCE_LIMIT).flatMap(({ path, name }) => {
    const type = inferFileType(name, inferFileType(path));
    const isMedia = type === FileType.Image || type === FileType.Video;
    return isMedia && isAgentOutputArtifactPath(path, agentId) ? [path, name].filter(Boolean) : [];
  });
  if (!references.length) return content;

  let inFence = false;
  const lines = content.split("\n");
  const stripped = lines.map((line) => {
    const wasInFence = inFence;
    if (/^\s*(?:```|~~~)/.test(line)) inFence = !inFence;
    return wasInFence ? line : withoutTrailingReference(line, references);
  });
  if (stripped.every((line, at) => line === lines[at])) return content;
  return stripped
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .replace(/(?<![ \t])[ \t]*(?:🖼\uFE0F?|📷|🎥|🎬|📹)[ \t]*$/u, "")
    .trimEnd();
}

/** The same where only the last line names it, and nothing else: a sentence that ends with the name would lose its end. */
export function withoutProducedMediaAtEnd(content: string, files: ProducedFile[], agentId: string | undefined): string {
  const text = content.trimEnd();
  const last = text.lastIndexOf("\n") + 1;
  const isOnlyName = text !== "" && stripTrailingProducedMediaReferences(text.slice(last), files, agentId) === "";
  return isOnlyName ? text.slice(0, last).trimEnd() : content;
}

/** From the first mark of a line to its last: of "`a` and `b`" nothing goes, for "`a` and" would say nothing. */
const ENDS_IN_CODE = /^([^`]*)(`+)(?!`)(.*[^`])\2[ \t]*$/;

/** A list's item that only named the picture goes as a whole. */
const withoutBareMark = (line: string): string => line.trimEnd().replace(/^\s*(?:[-*+]|\d{1,9}[.)])$/, "");

function withoutTrailingReference(line: string, references: string[]): string {
  const [, before = "", , code = ""] = ENDS_IN_CODE.exec(line) ?? [];
  if (references.includes(code.trim())) return withoutBareMark(before);
  const text = line.trimEnd();
  const reference = references.find(
    (candidate) => text.endsWith(candidate) && !/\S$/.test(text.slice(0, -candidate.length)),
  );
  return reference ? withoutBareMark(text.slice(0, -reference.length)) : line;
}
