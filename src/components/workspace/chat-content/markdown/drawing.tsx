import type { ElementContent, Root } from "hast";
import { toJsxRuntime } from "hast-util-to-jsx-runtime";
import { type ReactNode, useMemo } from "react";
import { Fragment, jsx, jsxs } from "react/jsx-runtime";
import { wrapAgentFilePaths } from "#src/utils/agent-file-paths.ts";
import { endAddresses } from "#src/utils/chat-text/address-ends.ts";
import { markCjkEmphasis } from "#src/utils/chat-text/cjk-emphasis.ts";
import { mapOutside } from "#src/utils/chat-text/code-ranges.ts";
import {
  escapeIncompleteMathDelimiters,
  hasMathSyntax,
  normalizeMathDelimiters,
  quoteMath,
} from "#src/utils/chat-text/math.ts";
import { localizeLegacyCronUtcText } from "#src/utils/chat-text/next-run-lines.ts";
import { useMathPlugins } from "./math.tsx";
import { closeOpenMarks } from "./open-end.ts";
import { indentedCodeRanges, parseMarkdown, type Syntax } from "./parse.ts";
import { PlainText } from "./plain-text.tsx";
import { softRevealPlugin } from "./soft-reveal.tsx";
import type { MarkdownComponents } from "./variants.tsx";

/** What all pieces of one text have in common. It changes with the text's owner, never with its words. */
export type Manner = {
  components: MarkdownComponents;
  /** The text doesn't come from the reply of an agent here. */
  untrusted: boolean;
  agentId: string | undefined;
  keepsLineBreaks: boolean;
};

/** A part of a reply that is parsed by itself. */
export type Piece = {
  text: string;
  /** Whether more may follow. */
  isOpen: boolean;
  manner: Manner;
  definitions?: string | undefined;
  revealScope?: string | undefined;
  isRevealing?: boolean | undefined;
};

/** What isn't drawn in pieces is as long as this at most: the parser would stop the page for longer. */
const MAX_PARSED_CHARS = 100_000;

const MAY_NAME_FILES = /\/(?:data|volume1)\/|output\//;

/** The repairs that a text needs before it is parsed. None of them touches code. */
function repaired(text: string, { untrusted, agentId }: Manner, syntax: Syntax, isMath: boolean): string {
  const repair = (part: string) => {
    let source = part;
    if (!untrusted && MAY_NAME_FILES.test(source)) source = wrapAgentFilePaths(source, agentId);
    if (isMath) source = syntax.math ? normalizeMathDelimiters(source) : quoteMath(source);
    return markCjkEmphasis(endAddresses(localizeLegacyCronUtcText(escapeIncompleteMathDelimiters(source))));
  };
  const source = repair(text);
  const code = source === text ? [] : indentedCodeRanges(text, syntax);
  return code.length > 0 ? mapOutside(text, code, repair) : source;
}

type Part = { isInline?: boolean; pick?: (tree: Root) => ElementContent[] };

/** Draws the piece, or shows it as it was written where it can't be parsed. */
export function useDrawing(piece: Piece, { isInline = false, pick }: Part = {}): ReactNode {
  const { isOpen, manner, definitions, revealScope, isRevealing = false } = piece;
  const isTooLong = piece.text.length > MAX_PARSED_CHARS;
  const text = isOpen && !isTooLong ? closeOpenMarks(piece.text) : piece.text;
  const isMath = useMemo(() => !isTooLong && hasMathSyntax(text), [isTooLong, text]);
  // The typesetter is fetched while the first formula is still being written.
  const math = useMathPlugins(isMath || (isOpen && /\$\$|\\[([]/.test(piece.text)));
  return useMemo(() => {
    if (isTooLong) return <PlainText text={text} />;
    const syntax = { isInline, keepsLineBreaks: manner.keepsLineBreaks, math: isMath ? math?.syntax : undefined };
    const tree = parseMarkdown(repaired(text, manner, syntax, isMath), syntax, definitions);
    if (!tree) return <PlainText text={text} />;
    if (revealScope !== undefined) softRevealPlugin({ scope: revealScope, active: isRevealing })(tree);
    const children = pick ? pick(tree) : tree.children;
    return toJsxRuntime(
      { type: "root", children },
      {
        Fragment,
        jsx,
        jsxs,
        components: manner.components,
        ignoreInvalidStyle: true,
      },
    );
  }, [isTooLong, text, manner, isMath, math, definitions, isInline, pick, revealScope, isRevealing]);
}
