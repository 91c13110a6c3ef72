import { memo } from "react";
import { laterComponent } from "#src/hooks/later-module.ts";
import { bodyText } from "#src/utils/chat/timeline/body.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { AgentTurn } from "./agent-turn.tsx";
import { AppSessionDivider } from "../../generated-app/app-session-divider.tsx";
import { archivedSessionOf, dividerReasonOfMessage } from "../../generated-app/divider-reason.ts";
import { Said } from "./said.tsx";
import { isStatusRailEntry } from "./turn-status/rail-rows.ts";
import { ChatTurnStatusRail } from "./turn-status/status-rail.tsx";

const ArchivedTail = laterComponent(async () => (await import("../../generated-app/archived-tail.tsx")).ArchivedTail);

type MessageBubbleProps = {
  message: Message;
  /** What the user said inside the turn. */
  replies?: readonly Message[] | undefined;
};

const NO_REPLIES: readonly Message[] = [];

/** One entry of a conversation. What all of them share comes from the MessageContext around them. */
export const MessageBubble = memo(({ message, replies = NO_REPLIES }: MessageBubbleProps) => {
  if (isStatusRailEntry(message)) return <ChatTurnStatusRail model={message.model} />;
  if (message.role === "agent") {
    const text = bodyText(message);
    const reason = dividerReasonOfMessage(text);
    const archived = reason && archivedSessionOf(text);
    if (!reason) return <AgentTurn message={message} replies={replies} />;
    return (
      <div className="pb-4">
        {archived && <ArchivedTail sessionId={archived} />}
        <AppSessionDivider reason={reason} />
      </div>
    );
  }
  return (
    <div className="pb-3">
      <Said message={message} />
    </div>
  );
});
