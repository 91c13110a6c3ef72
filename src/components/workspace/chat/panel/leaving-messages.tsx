import { useEffect, useState } from "react";
import { MessageBubble } from "../bubble/message-bubble.tsx";
import { useLeavingTexts } from "../composer/composer-text.ts";

/** Most messages stand in their conversation before that. */
const PATIENCE_MS = 60;

/** What has left the composer while the device isn't ready to take it: the text must not be out of sight. */
export function LeavingMessages({ draftKey }: { draftKey: string | undefined }) {
  const texts = useLeavingTexts(draftKey);
  return texts.length > 0 ? <Late key={draftKey} texts={texts} /> : null;
}

function Late({ texts }: { texts: readonly string[] }) {
  const [isLate, setLate] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLate(true), PATIENCE_MS);
    return () => clearTimeout(timer);
  }, []);
  if (!isLate) return null;
  return (
    <div className="max-h-1/2 shrink-0 overflow-y-auto px-6">
      <div className="mx-auto max-w-(--column)">
        {texts.map((text, at) => (
          <MessageBubble
            key={`${at} ${text}`}
            message={{ id: `leaving-${at}`, role: "user", content: text, createdAt: "", userStatus: "sending" }}
          />
        ))}
      </div>
    </div>
  );
}
