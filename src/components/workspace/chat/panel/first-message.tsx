import { useMemo } from "react";
import type { Message, MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { MessageBubble } from "../bubble/message-bubble.tsx";
import { MessageContext } from "../bubble/surroundings.ts";
import { ChatTurnStatusRail } from "../bubble/turn-status/status-rail.tsx";

type FirstMessageProps = { agentId: string; text: string; files: readonly MessageAttachment[] };

/** A chat as it will look, while the device is still making it. */
export function FirstMessage({ agentId, text, files }: FirstMessageProps) {
  const surroundings = useMemo(() => ({ agentId, conversationId: null }), [agentId]);
  const said: Message = { id: "first", role: "user", content: text, createdAt: "", userStatus: "sent" };
  return (
    <div className="min-h-0 flex-1 overflow-hidden px-6">
      <div className="mx-auto max-w-(--column) pt-4">
        <MessageContext value={surroundings}>
          <MessageBubble message={{ ...said, attachments: [...files] }} />
        </MessageContext>
        <ChatTurnStatusRail model={{ phase: "preparing", turnId: "", convId: null, agentId }} />
      </div>
    </div>
  );
}
