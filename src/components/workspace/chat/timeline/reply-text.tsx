import { type ReactNode, useContext, useMemo } from "react";
import { withoutProducedMediaAtEnd } from "#src/utils/chat-text/agent-output.ts";
import { cleanTimelineText } from "#src/utils/chat-text/clean-timeline-text.ts";
import { MarkdownContent } from "../../chat-content/markdown/markdown-content.tsx";
import { ProducedLinksContext } from "../../chat-content/markdown/surroundings.ts";

type ReplyTextProps = {
  raw: string;
  streaming: boolean;
  agentId?: string | undefined;
  suppressTables?: boolean | undefined;
  softReveal?: { scope: string; active: boolean } | undefined;
  /** How often the text has started over; then its words fade in anew. */
  resets: number;
  /** The text is a step of its turn. */
  isItem?: boolean;
  /** By this a search finds the passage. */
  anchor?: string | undefined;
  /** Reports that this has reached the screen. */
  paintMarker?: ReactNode;
};

/** What an agent says, without what isn't for reading. */
export function ReplyText({ raw, streaming, agentId, suppressTables = false, softReveal, ...rest }: ReplyTextProps) {
  const { resets, isItem, anchor, paintMarker } = rest;
  const files = useContext(ProducedLinksContext);
  const text = useMemo(() => {
    const cleaned = cleanTimelineText(raw, streaming);
    // A single picture is shown below with its name. Of several the text may tell which is which.
    return streaming || files.length !== 1 ? cleaned : withoutProducedMediaAtEnd(cleaned, files, agentId);
  }, [raw, streaming, files, agentId]);
  if (!text.trim()) return null;
  return (
    <div
      data-timeline-item={isItem ? "text" : undefined}
      data-assistant-body
      data-history-anchor={anchor}
      className="py-2"
    >
      {paintMarker}
      <MarkdownContent
        content={text}
        typography="chat"
        streaming={streaming}
        suppressTables={suppressTables}
        {...(agentId !== undefined && { agentId })}
        {...(softReveal && { softReveal: { ...softReveal, scope: JSON.stringify([softReveal.scope, resets]) } })}
      />
    </div>
  );
}
