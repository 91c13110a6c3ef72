import { count, filledText, list, optional, or, record, text, type Reader } from "#shared/readers.ts";

export type SkillFileNode = { name: string; type: string; size?: number; content?: string; children: SkillFileNode[] };

const DEEPEST = 12;
const fields = record({
  name: filledText(512),
  type: or(text(32), "file"),
  size: optional(count),
  content: optional(text(16_000_000)),
});

const nodeAt =
  (depth: number): Reader<SkillFileNode> =>
  (value) => {
    const node = fields(value);
    if (!node) return undefined;
    const { children } = value as { children?: unknown };
    return { ...node, children: (depth < DEEPEST && list(nodeAt(depth + 1), 2000)(children)) || [] };
  };

/** The files of a skill as a tree. */
export const readSkillFiles = (answer: Readonly<Record<string, unknown>>): SkillFileNode[] =>
  list(nodeAt(0), 2000)(answer["files"]) ?? [];

export const isFolder = ({ type }: SkillFileNode): boolean => type === "directory";

const BINARY =
  /\.(png|jpe?g|gif|webp|avif|ico|bmp|pdf|zip|gz|tgz|tar|7z|woff2?|ttf|otf|mp[34]|m4a|wav|ogg|webm|mov|exe|dll|so|dylib|bin|db|sqlite|pyc|wasm|docx|xlsx|pptx)$/i;
export const isBinaryFile = (name: string): boolean => BINARY.test(name);
export const isMarkdownFile = (name: string): boolean => /\.(md|markdown|mdx)$/i.test(name);

export function decodeContent({ content, encoding }: { content: string; encoding?: string }): string {
  if (encoding !== "base64") return content;
  return new TextDecoder().decode(Uint8Array.from(atob(content), (character) => character.charCodeAt(0)));
}
