import { useState } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";

type AnswerNoticeProps = { agentName: string; conversationId: string };

/** Tells who can't see the answer that it has come to its end. */
export function AnswerNotice({ agentName, conversationId }: AnswerNoticeProps) {
  const { t } = useTranslation("chat");
  const isRunning = useChatStore(({ turnIdBySession }) => turnIdBySession.has(conversationId));
  const [wasRunning, setWasRunning] = useState(isRunning);
  const [hasAnswered, setAnswered] = useState(false);
  if (wasRunning !== isRunning) {
    setWasRunning(isRunning);
    setAnswered(wasRunning);
  }
  return (
    <p role="status" className="sr-only">
      {hasAnswered && t("panel.answered", { agent: agentName })}
    </p>
  );
}
