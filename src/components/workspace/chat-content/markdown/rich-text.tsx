import "#src/i18n/chat.ts";
import { memo, type ReactNode, useDeferredValue, useMemo, useState } from "react";
import { countLines, isLongText } from "../long-text.tsx";
import { copyReply } from "./copy-reply.ts";
import { definitionsFor, type LinkDefinitions, useDefinitions } from "./definitions.ts";
import type { Manner } from "./drawing.tsx";
import { MarkdownBlock } from "./markdown-block.tsx";
import { withoutUndecidedLine } from "./open-end.ts";
import { inParts, NearView } from "./near-view.tsx";
import { PlainText } from "./plain-text.tsx";
import { growingSplit, type SplitLimits, type splitMarkdownBlocks } from "./split-blocks.ts";
import type { MarkdownContentProps } from "./markdown-content.tsx";
import { SteadySelection } from "./steady-selection.tsx";
import { AgentContext } from "./surroundings.ts";
import { markdownVariants } from "./variants.tsx";

/** While a text streams, more than this would make each new word slow, so what follows shows as it is written. */
const STREAMING: SplitLimits = { blocks: 500, chars: 200_000 };
/** Between two blocks, in pixels. */
const GAP = 12;
/** Blocks that share a box. */
const GROUP = 16;

function blocksOf(split: typeof splitMarkdownBlocks, content: string, limits?: SplitLimits): string[] {
  try {
    return split(content, limits);
  } catch (error) {
    console.warn("[markdown] splitMarkdownBlocks failed, falling back to whole-document parse", error);
    return [content];
  }
}

document.addEventListener("copy", copyReply);

/** Markdown as rich text. It is safe for any text: nothing in it runs, and nothing is requested before a click. */
export function RichText({
  content,
  typography = "default",
  streaming: isGrowing = false,
  suppressTables = false,
  untrustedExternalContent: untrusted = false,
  agentId,
  softReveal,
  definitions: elsewhere,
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

  const text = streaming ? withoutUndecidedLine(content) : content;
  const blocks = blocksOf(split, text, streaming ? STREAMING : undefined);
  const isCut = streaming && (content.length > STREAMING.chars || blocks.length > STREAMING.blocks);
  // What is drawn stays as it is, under the eyes of who reads it. A text that comes that long is plain as a whole.
  const [cameCut] = useState(isCut);
  // What has streamed is drawn, and more is drawn as one reads it.
  const farBefore = blocks.length > STREAMING.blocks ? blocks.length - 2 * GROUP : 0;
  const definitions = useDefinitions(blocks, elsewhere);
  // The first blocks, and a few large boxes that hold others. A box never changes its place while the text grows.
  const head = blocks.slice(0, GROUP);
  const others = blocks.length > GROUP ? inBoxes(blocks.slice(GROUP), GROUP * GROUP, GROUP) : [];
  const shared = {
    isCut,
    farBefore,
    manner,
    definitions,
    revealScope: softReveal?.scope,
    isRevealing: softReveal?.active === true,
  };

  return (
    <AgentContext value={agentId}>
      <SteadySelection className={typography === "chat" ? "markdown markdown-chat" : "markdown"}>
        {isCut && cameCut ? (
          <PlainText text={content} isStreaming />
        ) : (
          <>
            <BlockGroup {...shared} first={0} blocks={head} isOpen={streaming && !others.length} />
            {others.map((box, at) => (
              <GroupOfGroups key={at} {...shared} {...box} isOpen={streaming && at === others.length - 1} />
            ))}
          </>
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

type GroupProps = Box & {
  /** Whether the last block may grow. */
  isOpen: boolean;
  /** Whether the last block is all that follows. */
  isCut: boolean;
  /** Blocks before this number are drawn only when they come near the view, unless they are there already. */
  farBefore: number;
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
  (!one.isOpen || (one.isRevealing === other.isRevealing && one.isCut === other.isCut));

/** Some blocks in one box, so that neither React nor the browser looks at each of them for every new word. */
const BlockGroup = memo((props: GroupProps) => {
  const { first, blocks, isOpen, isCut, manner, definitions, revealScope, isRevealing } = props;
  const draw = () =>
    blocks.map((block, at) => {
      const isLast = isOpen && at === blocks.length - 1;
      if (isLast && (isCut || isLongText(block))) return <PlainText key={at} text={block} isStreaming />;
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
  return (
    <Room className="markdown-group" {...props}>
      {draw}
    </Room>
  );
}, isSameGroup);

const GroupOfGroups = memo((props: GroupProps) => {
  const groups = inBoxes(props.blocks, GROUP, props.first);
  return (
    <Room className="markdown-groups" isLight {...props}>
      {() =>
        groups.map((box, at) => (
          <BlockGroup key={at} {...props} {...box} isOpen={props.isOpen && at === groups.length - 1} />
        ))
      }
    </Room>
  );
}, isSameGroup);

type RoomProps = Box & { farBefore: number; className: string; isLight?: boolean; children: () => ReactNode };

/** Once something is drawn it stays, wherever the end of the text is by then. */
function Room({ first, blocks, farBefore, className, isLight = false, children }: RoomProps) {
  const [cameFar] = useState(first > 0 && first + blocks.length <= farBefore);
  if (!cameFar) return <div className={className}>{children()}</div>;
  const height = `calc(${countLines(blocks.join("\n"))}lh + ${blocks.length * GAP}px)`;
  return (
    <NearView className={className} text={blocks.join("\n\n")} height={height} isLight={isLight}>
      {children}
    </NearView>
  );
}
