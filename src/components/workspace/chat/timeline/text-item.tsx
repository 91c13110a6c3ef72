import { memo } from "react";
import type { TextActivity } from "#src/utils/chat/timeline/records.ts";
import { ChatUxPaintMarker } from "../motion/paint-marker.tsx";
import { ReplyText } from "./reply-text.tsx";
import { useGrowingRow, useStreamingResetVersion, useStreamingText } from "./streaming-text.ts";
import { useTurn } from "./surroundings.ts";

export const historyAnchorForActivity = (activityId: number): string => `activity-${activityId}`;

type TextItemBlockProps = {
  activity: TextActivity;
  /** The message's own text, which stands for a step that has left its text to it. */
  hostText?: string | undefined;
};

/** What the agent said at this point of its turn. */
export const TextItemBlock = memo(({ activity: listed, hostText }: TextItemBlockProps) => {
  const activity = useGrowingRow(listed);
  const { terminal, messageId, agentId, turnId, sessionId, suppressTables, softReveal } = useTurn();
  const { status, canonicalOmitted = false, activityId } = activity;
  // A turn that was cut off leaves rows that seem to go on.
  const streaming = status === "streaming" && !terminal;
  const active = softReveal?.active === true && streaming;
  const live = useStreamingText(canonicalOmitted && !terminal ? messageId : "");
  const resets = useStreamingResetVersion(messageId, softReveal?.scope, canonicalOmitted && active);
  const ended = status === "error" || status === "aborted";
  return (
    <ReplyText
      isItem
      raw={activity.text || (canonicalOmitted ? live || hostText || "" : "")}
      streaming={streaming}
      agentId={agentId}
      suppressTables={suppressTables}
      softReveal={softReveal && { ...softReveal, active }}
      resets={resets}
      anchor={activityId === undefined ? undefined : historyAnchorForActivity(activityId)}
      paintMarker={
        ended ? undefined : <ChatUxPaintMarker kind="answer" turnId={turnId} sessionId={sessionId} actualAnswerText />
      }
    />
  );
});
