import { useEffect, useMemo, useState } from "react";
import { MessageBubble } from "../bubble/message-bubble.tsx";
import { MessageContext } from "../bubble/surroundings.ts";
import { useLeavingTexts } from "../composer/composer-text.ts";
import { useLeavingMessage } from "../composer/taken-along.ts";

/** Most messages stand in their conversation before that. */
const PATIENCE_MS = 60;

type LeavingMessagesProps = { agentId: string; draftKey: string | undefined };

/** What has left the composer while the device isn't ready to take it: the text must not be out of sight. */
export function LeavingMessages({ agentId, draftKey }: LeavingMessagesProps) {
  const texts = useLeavingTexts(draftKey);
  return texts.length > 0 ? <Late key={draftKey} agentId={agentId} texts={texts} /> : null;
}

function Late({ agentId, texts }: { agentId: string; texts: readonly string[] }) {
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
          {texts.map((text, at) => (
            <LeavingMessage key={`${at} ${text}`} id={`leaving-${at}`} text={text} />
          ))}
        </div>
      </div>
    </MessageContext>
  );
}

function LeavingMessage({ id, text }: { id: string; text: string }) {
  const { files = [], quotes = [] } = useLeavingMessage(text) ?? {};
  const along = { attachments: [...files], quotes: [...quotes] };
  return (
    <MessageBubble message={{ id, role: "user", content: text, ...along, createdAt: "", userStatus: "sending" }} />
  );
}
