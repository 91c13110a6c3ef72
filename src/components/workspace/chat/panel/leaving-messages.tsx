import { useEffect, useMemo, useState } from "react";
import { useShallow } from "zustand/react/shallow";
import { MessageBubble } from "../bubble/message-bubble.tsx";
import { MessageContext } from "../bubble/surroundings.ts";
import { type LeavingMessage, useLeaving } from "../composer/leaving.ts";

/** Most messages stand in their conversation before that. */
const PATIENCE_MS = 60;

type LeavingMessagesProps = {
  agentId: string;
  draftKey: string | undefined;
  place: string;
  /** The first one stands where its conversation will be. */
  isFirstShown: boolean;
};

/** What has left the composer while the device isn't ready to take it: the text must not be out of sight. */
export function LeavingMessages({ agentId, draftKey, place, isFirstShown }: LeavingMessagesProps) {
  const own = useLeaving(
    useShallow((leaving) => leaving.messages.filter((one) => one.composer === draftKey && one.place === place)),
  );
  const messages = own.slice(isFirstShown ? 1 : 0);
  return messages.length > 0 ? <Late key={place} agentId={agentId} messages={messages} /> : null;
}

function Late({ agentId, messages }: { agentId: string; messages: readonly LeavingMessage[] }) {
  const [isLate, setLate] = useState(false);
  const surroundings = useMemo(() => ({ agentId, conversationId: null }), [agentId]);
  useEffect(() => {
    const timer = setTimeout(() => setLate(true), PATIENCE_MS);
    return () => clearTimeout(timer);
  }, []);
  if (!isLate) return null;
  return (
    <MessageContext value={surroundings}>
      <div className="max-h-1/2 shrink-0 overflow-y-auto px-6">
        <div className="mx-auto max-w-(--column)">
          {messages.map((message, at) => (
            <Leaving key={`${at} ${message.text}`} id={`leaving-${at}`} message={message} />
          ))}
        </div>
      </div>
    </MessageContext>
  );
}

function Leaving({ id, message: { text, files, quotes } }: { id: string; message: LeavingMessage }) {
  const along = { attachments: [...files], quotes: [...quotes] };
  return (
    <MessageBubble message={{ id, role: "user", content: text, ...along, createdAt: "", userStatus: "sending" }} />
  );
}
