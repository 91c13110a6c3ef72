import { boundedId, type ChatEvent, type ChatFrameType } from "#shared/chat-protocol.ts";
import { chatFlows } from "../flows.ts";
import { inOneStep } from "../going-on.ts";
import { applyAppendedMessage } from "./appended.ts";
import { applyCapabilities } from "./capabilities.ts";
import { applyError } from "./errors.ts";
import { applyGoalStatus } from "./goals.ts";
import type { Apply, EventOrigin } from "./origin.ts";
import { applyResumeAnswer, resumeFlows } from "./resume.ts";
import { applySendAck } from "./send-acks.ts";
import { releaseCurrentTurnAndDrain } from "./turn-end.ts";
import { applyTurnFrame } from "./turn-frames.ts";

const frames: Partial<Record<ChatFrameType, Apply>> = {
  capabilities: applyCapabilities,
  "chat.send.ack": applySendAck,
  "turn.resume.ack": applyResumeAnswer,
  "message.appended": applyAppendedMessage,
  "goal.status": applyGoalStatus,
  "conversation.title": (event) => chatFlows.applyConversationTitle(event),
  error: applyError,
};

/** The one door through which frames change the chats. What names another session than its socket is dropped. */
function applyChatEvent(event: ChatEvent, origin: EventOrigin): void {
  const named = boundedId(event.data["session_id"]);
  if (named !== undefined && named !== origin.sessionId) return;
  inOneStep(() => (frames[event.type] ?? applyTurnFrame)(event, origin));
}

export const eventFlows = { ...resumeFlows, applyChatEvent, releaseCurrentTurnAndDrain };
