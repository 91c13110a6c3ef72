import { useLayoutEffect } from "react";
import {
  cancelChatUxLatencyPaint,
  type ChatPaint,
  scheduleChatUxLatencyPaint,
} from "#src/services/chat-latency/index.ts";

type ChatUxPaintMarkerProps = {
  kind: ChatPaint;
  turnId?: string | undefined;
  /** Null while the conversation is still being made. */
  sessionId?: string | null | undefined;
  actualAnswerText?: boolean;
  onRecorded?: () => void;
};

/** Stands beside what it reports: that this state of a turn has reached the screen. */
export function ChatUxPaintMarker({ kind, turnId, sessionId, actualAnswerText, onRecorded }: ChatUxPaintMarkerProps) {
  useLayoutEffect(() => {
    if (!turnId || sessionId === undefined) return undefined;
    // Whatever shows first is the first feedback, too.
    const first =
      kind === "first_feedback_paint"
        ? undefined
        : scheduleChatUxLatencyPaint({ name: "first_feedback_paint", turnId, sessionId });
    const own = scheduleChatUxLatencyPaint({ name: kind, turnId, sessionId, actualAnswerText });
    if (onRecorded) own?.onRecorded(onRecorded);
    return () => {
      cancelChatUxLatencyPaint(first);
      cancelChatUxLatencyPaint(own);
    };
  }, [kind, turnId, sessionId, actualAnswerText, onRecorded]);
  return null;
}
