import { memo, useDeferredValue, useMemo, useState } from "react";
import { countLines, isLongText } from "../long-text.tsx";
import { copyFormulas } from "./copy-formulas.ts";
import { definitionsFor, type LinkDefinitions, useDefinitions } from "./definitions.ts";
import type { Manner } from "./drawing.tsx";
import { MarkdownBlock } from "./markdown-block.tsx";
import { withoutUndecidedLine } from "./open-end.ts";
import { inParts, NearView } from "./near-view.tsx";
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
  streaming: isGrowing = false,
  suppressTables = false,
  untrustedExternalContent: untrusted = false,
  agentId,
  softReveal,
}: MarkdownContentProps) {
  const [split] = useState(growingSplit);
  // A long text that has ended becomes rich text bit by bit: all of it at once would stop the page.
  const hasGrown = useDeferredValue(isGrowing);
  const streaming = isGrowing || (hasGrown && isLongText(content));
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
  const definitions = useDefinitions(streaming ? blocks.slice(0, -1) : blocks);
  const shared = { manner, definitions, revealScope: softReveal?.scope, isRevealing: softReveal?.active === true };

  return (
    <AgentContext value={agentId}>
      <SteadySelection className={typography === "chat" ? "markdown markdown-chat" : "markdown"} onCopy={copyFormulas}>
        {isPlain ? (
          <PlainText text={content} isStreaming />
        ) : (
          boxesOf(blocks, isLong).map((box, at, { length }) => (
            <BlockGroup
              key={at}
              {...box}
              isOpen={streaming && at === length - 1}
              isFar={isLong && at > 0 && at < length - 2}
              {...shared}
            />
          ))
        )}
      </SteadySelection>
    </AgentContext>
  );
}

type Box = {
  /** The number of the first block in the whole text. */
  first: number;
  blocks: string[];
};

const inBoxes = (blocks: string[], size: number, first = 0): Box[] =>
  inParts(blocks, size).map((own, at) => ({ first: first + at * size, blocks: own }));

/** Of a long text only the ends are drawn at once. What is between them stands in a few large boxes, which hold others. */
function boxesOf(blocks: string[], isLong: boolean): Box[] {
  if (!isLong) return inBoxes(blocks, GROUP);
  const end = blocks.length - 2 * GROUP;
  return [
    { first: 0, blocks: blocks.slice(0, GROUP) },
    ...inBoxes(blocks.slice(GROUP, end), GROUP * GROUP, GROUP),
    ...inBoxes(blocks.slice(end), GROUP, end),
  ];
}

type GroupProps = Box & {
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
  const isLarge = blocks.length > GROUP;
  const draw = () => {
    if (isLarge) return inBoxes(blocks, GROUP, first).map((box) => <BlockGroup key={box.first} {...props} {...box} />);
    return blocks.map((block, at) => {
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
  };
  if (!isFar) return <div className="markdown-group">{draw()}</div>;
  const height = `calc(${countLines(blocks.join("\n"))}lh + ${blocks.length * GAP}px)`;
  return (
    <NearView
      className={isLarge ? "markdown-groups" : "markdown-group"}
      text={blocks.join("\n\n")}
      height={height}
      isLight={isLarge}
    >
      {draw}
    </NearView>
  );
}, isSameGroup);
