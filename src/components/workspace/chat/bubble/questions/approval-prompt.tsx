import { useRef } from "react";
import { useShallow } from "zustand/react/shallow";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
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
    busy: given === text,
    disabled: given !== undefined,
    onClick: () => void answer(text),
    children: text,
  });
  return (
    <div className="flex flex-wrap items-center gap-2 pl-(--column-inset)" data-testid="approval-prompt">
      <AgreeButton question={`${message.id} ${message.content}`} {...answering(t("approval.approve"))} />
      <Button variant="outline" {...answering(t("approval.refuse"))} />
      {message.awaitingApproval?.lastReplyOutcome === "unmatched_approval" && given === undefined && (
        <p className="text-footnote text-tertiary">{t("approval.unmatched")}</p>
      )}
    </div>
  );
}
