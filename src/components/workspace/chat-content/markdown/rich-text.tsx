import { memo, useMemo, useState } from "react";
import { definitionsFor, type LinkDefinitions, useDefinitions } from "./definitions.ts";
import type { Manner } from "./drawing.tsx";
import { MarkdownBlock, PlainText } from "./markdown-block.tsx";
import { withoutUndecidedLine } from "./open-end.ts";
import { growingSplit, type splitMarkdownBlocks } from "./split-blocks.ts";
import type { MarkdownContentProps } from "./markdown-content.tsx";
import { AgentContext } from "./surroundings.ts";
import { markdownVariants } from "./variants.tsx";

/** While a text streams, more than this would make each new word slow, so it shows as it is written. */
const MAX_STREAMING_TOTAL_CHARS = 200_000;
const MAX_STREAMING_BLOCKS = 500;
const MAX_STREAMING_BLOCK_CHARS = 24_000;
/** Blocks that share a box. */
const GROUP = 16;

function blocksOf(split: typeof splitMarkdownBlocks, content: string, limit: number): string[] {
  try {
    return split(content, limit);
  } catch (error) {
    console.warn("[markdown] splitMarkdownBlocks failed, falling back to whole-document parse", error);
    return [content];
  }
}

/** Markdown as rich text. It is safe for any text: nothing in it runs, and nothing is requested before a click. */
export function RichText({
  content,
  typography = "default",
  streaming = false,
  suppressTables = false,
  untrustedExternalContent: untrusted = false,
  agentId,
  softReveal,
}: MarkdownContentProps) {
  const [split] = useState(growingSplit);
  const manner = useMemo((): Manner => {
    const trust = untrusted ? "untrusted" : "trusted";
    const components = markdownVariants[suppressTables ? (`${trust}WithoutTables` as const) : trust];
    return { components, untrusted, agentId, keepsLineBreaks: typography === "chat" };
  }, [untrusted, suppressTables, agentId, typography]);

  const isTooLong = streaming && content.length > MAX_STREAMING_TOTAL_CHARS;
  const text = streaming ? withoutUndecidedLine(content) : content;
  const blocks = isTooLong ? [] : blocksOf(split, text, streaming ? MAX_STREAMING_BLOCKS : Infinity);
  const isPlain = isTooLong || (streaming && blocks.length > MAX_STREAMING_BLOCKS);
  const definitions = useDefinitions(streaming ? blocks.slice(0, -1) : blocks);
  const shared = { manner, definitions, revealScope: softReveal?.scope, isRevealing: softReveal?.active === true };

  return (
    <AgentContext value={agentId}>
      <div className={typography === "chat" ? "markdown markdown-chat" : "markdown"}>
        {isPlain ? (
          <PlainText text={content} isStreaming />
        ) : (
          Array.from({ length: Math.ceil(blocks.length / GROUP) }, (_, at) => {
            const isLast = (at + 1) * GROUP >= blocks.length;
            const group = blocks.slice(at * GROUP, (at + 1) * GROUP);
            return <BlockGroup key={at} first={at * GROUP} blocks={group} isOpen={streaming && isLast} {...shared} />;
          })
        )}
      </div>
    </AgentContext>
  );
}

type GroupProps = {
  /** The number of the first block in the whole text. */
  first: number;
  blocks: string[];
  /** Whether the last block may grow. */
  isOpen: boolean;
  manner: Manner;
  definitions: LinkDefinitions;
  revealScope: string | undefined;
  isRevealing: boolean;
};

const isSameGroup = (one: GroupProps, other: GroupProps): boolean =>
  one.blocks.length === other.blocks.length &&
  one.blocks.every((block, at) => block === other.blocks[at]) &&
  one.isOpen === other.isOpen &&
  one.manner === other.manner &&
  one.definitions === other.definitions &&
  one.revealScope === other.revealScope &&
  (one.isRevealing === other.isRevealing || !one.isOpen);

/** Some blocks in one box, so that neither React nor the browser looks at each of them for every new word. */
const BlockGroup = memo(
  ({ first, blocks, isOpen, manner, definitions, revealScope, isRevealing }: GroupProps) => (
    <div className="markdown-group">
      {blocks.map((block, at) => {
        const isLast = isOpen && at === blocks.length - 1;
        if (isLast && block.length > MAX_STREAMING_BLOCK_CHARS) return <PlainText key={at} text={block} isStreaming />;
        return (
          <MarkdownBlock
            key={at}
            text={block}
            isOpen={isLast}
            manner={manner}
            definitions={definitionsFor(block, definitions)}
            revealScope={revealScope === undefined ? undefined : JSON.stringify([revealScope, first + at])}
            isRevealing={isLast && isRevealing}
          />
        );
      })}
    </div>
  ),
  isSameGroup,
);
