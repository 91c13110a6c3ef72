import { memo, useMemo, useState } from "react";
import { countLines, isLongText } from "../long-text.tsx";
import { copyFormulas } from "./copy-formulas.ts";
import { definitionsFor, type LinkDefinitions, useDefinitions } from "./definitions.ts";
import type { Manner } from "./drawing.tsx";
import { MarkdownBlock } from "./markdown-block.tsx";
import { withoutUndecidedLine } from "./open-end.ts";
import { NearView } from "./near-view.tsx";
import { PlainText } from "./plain-text.tsx";
import { growingSplit, type splitMarkdownBlocks } from "./split-blocks.ts";
import type { MarkdownContentProps } from "./markdown-content.tsx";
import { SteadySelection } from "./steady-selection.tsx";
import { AgentContext } from "./surroundings.ts";
import { markdownVariants } from "./variants.tsx";

/** While a text streams, more than this would make each new word slow, so it shows as it is written. */
const MAX_STREAMING_TOTAL_CHARS = 200_000;
const MAX_STREAMING_BLOCKS = 500;
/** Between two blocks, in pixels. */
const GAP = 12;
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
  // What has streamed is drawn, and more is drawn as one reads it.
  const isLong = blocks.length > MAX_STREAMING_BLOCKS;
  const groups = Math.ceil(blocks.length / GROUP);
  const definitions = useDefinitions(streaming ? blocks.slice(0, -1) : blocks);
  const shared = { manner, definitions, revealScope: softReveal?.scope, isRevealing: softReveal?.active === true };

  return (
    <AgentContext value={agentId}>
      <SteadySelection className={typography === "chat" ? "markdown markdown-chat" : "markdown"} onCopy={copyFormulas}>
        {isPlain ? (
          <PlainText text={content} isStreaming />
        ) : (
          Array.from({ length: groups }, (_, at) => {
            const isLast = at === groups - 1;
            const group = blocks.slice(at * GROUP, (at + 1) * GROUP);
            return (
              <BlockGroup
                key={at}
                first={at * GROUP}
                blocks={group}
                isOpen={streaming && isLast}
                isFar={isLong && at > 0 && at < groups - 2}
                {...shared}
              />
            );
          })
        )}
      </SteadySelection>
    </AgentContext>
  );
}

type GroupProps = {
  /** The number of the first block in the whole text. */
  first: number;
  blocks: string[];
  /** Whether the last block may grow. */
  isOpen: boolean;
  /** Whether it is drawn only when it comes near the view. */
  isFar: boolean;
  manner: Manner;
  definitions: LinkDefinitions;
  revealScope: string | undefined;
  isRevealing: boolean;
};

const isSameGroup = (one: GroupProps, other: GroupProps): boolean =>
  one.blocks.length === other.blocks.length &&
  one.blocks.every((block, at) => block === other.blocks[at]) &&
  one.isOpen === other.isOpen &&
  one.isFar === other.isFar &&
  one.manner === other.manner &&
  one.definitions === other.definitions &&
  one.revealScope === other.revealScope &&
  (one.isRevealing === other.isRevealing || !one.isOpen);

/** Some blocks in one box, so that neither React nor the browser looks at each of them for every new word. */
const BlockGroup = memo((props: GroupProps) => {
  const { first, blocks, isOpen, isFar, manner, definitions, revealScope, isRevealing } = props;
  const draw = () =>
    blocks.map((block, at) => {
      const isLast = isOpen && at === blocks.length - 1;
      if (isLast && isLongText(block)) return <PlainText key={at} text={block} isStreaming />;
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
    });
  if (!isFar) return <div className="markdown-group">{draw()}</div>;
  const height = `calc(${countLines(blocks.join("\n"))}lh + ${blocks.length * GAP}px)`;
  return (
    <NearView className="markdown-group" text={blocks.join("\n\n")} height={height}>
      {draw}
    </NearView>
  );
}, isSameGroup);
