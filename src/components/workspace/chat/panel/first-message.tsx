import { MessageBubble } from "../bubble/message-bubble.tsx";
import { ChatTurnStatusRail } from "../bubble/turn-status/status-rail.tsx";

type FirstMessageProps = { agentId: string; text: string };

/** A chat as it will look, while the device is still making it. */
export const FirstMessage = ({ agentId, text }: FirstMessageProps) => (
  <div className="min-h-0 flex-1 overflow-hidden px-6">
    <div className="mx-auto max-w-(--column) pt-4">
      <MessageBubble message={{ id: "first", role: "user", content: text, createdAt: "", userStatus: "sent" }} />
      <ChatTurnStatusRail model={{ phase: "preparing", turnId: "", convId: null, agentId }} />
    </div>
  </div>
);
