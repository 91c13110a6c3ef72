import { useState } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";

type AnswerNoticeProps = { agentName: string; conversationId: string };

/** Tells who can't see the answer that it has come to its end. */
export function AnswerNotice({ agentName, conversationId }: AnswerNoticeProps) {
  const { t } = useTranslation("chat");
  const turnId = useChatStore(({ turnIdBySession }) => turnIdBySession.get(conversationId));
  const [lastTurnId, setLastTurnId] = useState(turnId);
  const [hasAnswered, setAnswered] = useState(false);
  if (lastTurnId !== turnId) {
    setLastTurnId(turnId);
    setAnswered(turnId === undefined && hasReply(conversationId, lastTurnId));
  }
  return (
    <p role="status" className="sr-only">
      {hasAnswered && t("panel.answered", { agent: agentName })}
    </p>
  );
}

/** A message that didn't get out ends its turn, too, but without an answer. Failures speak for themselves. */
const hasReply = (conversationId: string, turnId: string | undefined): boolean =>
  useChatStore
    .getState()
    .messagesByConv[conversationId]?.some(
      (message) => message.role === "agent" && message.turnId === turnId && !message.errorRecovery && !message.aborted,
    ) ?? false;
