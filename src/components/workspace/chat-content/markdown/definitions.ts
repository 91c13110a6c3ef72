import { useMemo } from "react";

/** Addresses and notes that a reply gives once, mostly at its end, for links anywhere in it. */
export type LinkDefinitions = ReadonlyMap<string, string>;

const DEFINITION = /^ {0,3}\[([^\]\n]{1,1000})\]:.*$/gm;
const LABEL = /\[([^\]\n]{1,1000})\]/g;

/** The lines of the blocks that hold nothing else. Of a note only its name counts elsewhere, not the words that it gets. */
const definitionLines = (blocks: string[]): string =>
  blocks
    .filter((block) => block.startsWith("[") && /^\[[^\]\n]+\]:/.test(block))
    .join("\n")
    .replace(/^(\[\^[^\]\n]{1,1000}\]:).*$/gm, "$1");

const readDefinitions = (lines: string): LinkDefinitions =>
  new Map(
    [...lines.matchAll(DEFINITION)].map(([line, label = ""]) => [
      label.toLowerCase(),
      label.startsWith("^") ? `\n[${label}]: .\n` : line,
    ]),
  );

/** The lines of a text that define something, for other parts of the same document. */
export const definitionsIn = (text: string): string => definitionLines(text.match(DEFINITION) ?? []);

/** The definitions of a reply, the same for as long as none is added. Others may stand elsewhere in its document. */
export function useDefinitions(blocks: string[], elsewhere = ""): LinkDefinitions {
  const lines = `${elsewhere}\n${definitionLines(blocks)}`;
  return useMemo(() => readDefinitions(lines), [lines]);
}

/** The definitions that a block needs. So it isn't drawn again for those of others. */
export function definitionsFor(block: string, definitions: LinkDefinitions): string | undefined {
  if (!definitions.size || !block.includes("[")) return undefined;
  const labels = new Set([...block.matchAll(LABEL)].map(([, label = ""]) => label.toLowerCase()));
  return [...labels].flatMap((label) => definitions.get(label) ?? []).join("\n");
}
