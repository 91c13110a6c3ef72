import { useRef } from "react";
import { useShallow } from "zustand/react/shallow";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/stores/chat/timeline/records.ts";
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
  return (
    <div className="flex flex-wrap items-center gap-2 pl-(--column-inset)" data-testid="approval-prompt">
      {([t("approval.approve"), t("approval.refuse")] as const).map((text, at) => (
        <Button
          key={text}
          variant={at === 0 ? "default" : "outline"}
          busy={given === text}
          disabled={given !== undefined}
          onClick={() => void answer(text)}
        >
          {text}
        </Button>
      ))}
      {message.awaitingApproval?.lastReplyOutcome === "unmatched_approval" && given === undefined && (
        <p className="text-footnote text-tertiary">{t("approval.unmatched")}</p>
      )}
    </div>
  );
}
