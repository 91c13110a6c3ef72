import { CircleQuestionMark } from "lucide-react";
import { useRef } from "react";
import { useShallow } from "zustand/react/shallow";
import { useTranslation } from "#src/i18n/chat.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { ChatCard, ChatCardActions } from "../../../chat-content/card/chat-card.tsx";
import { hasUnseenDecision } from "../../cards/card-data.ts";
import { useMessageContext } from "../surroundings.ts";
import { openQuestionView } from "./open-question.ts";
import { type ReplyPath, tellOfRefusal } from "./reply-path.ts";

/** Both answers to what an agent may not do unasked. The question itself is the text above. */
export function ApprovalPrompt({ message, replies }: { message: Message; replies: ReplyPath }) {
  const { t } = useTranslation("chat");
  const { conversationId } = useMessageContext();
  const isAnswering = useRef(false);
  const question = useChatStore(
    useShallow(({ messagesByConv }) => openQuestionView(message, messagesByConv[conversationId ?? ""] ?? [])),
  );
  if (!question) return null;

  const answer = async (text: string) => {
    if (isAnswering.current || question.state !== "open") return;
    isAnswering.current = true;
    try {
      await replies.prepareCardReply().send(text);
    } catch (error) {
      tellOfRefusal(error);
    } finally {
      isAnswering.current = false;
    }
  };
  const given = question.state === "answering" ? question.answer : undefined;
  const answering = (text: string) => ({
    label: text,
    loading: given === text,
    disabled: given !== undefined,
    onClick: () => void answer(text),
  });
  const isUnseen = hasUnseenDecision(message);
  const wasUnclear = message.awaitingApproval?.lastReplyOutcome === "unmatched_approval" && given === undefined;
  return (
    <ChatCard
      testId="approval-prompt"
      icon={<CircleQuestionMark className="size-4" strokeWidth={1.75} aria-hidden />}
      title={t("approval.title")}
      footer={
        <ChatCardActions
          actions={[
            answering(t("approval.refuse")),
            {
              ...answering(t("approval.approve")),
              disabled: given !== undefined || isUnseen,
              variant: "primary",
              question: `${message.id} ${message.content} ${isUnseen}`,
            },
          ]}
        />
      }
    >
      {t(isUnseen ? "bubble.unseenProposal" : wasUnclear ? "approval.unmatched" : "approval.text")}
    </ChatCard>
  );
}
