import { useEffect } from "react";
import { OpenQuestions } from "#src/components/workspace/chat/bubble/questions/questions.tsx";
import { replyPath } from "#src/components/workspace/chat/bubble/questions/reply-path.ts";
import { MessageContext, type MessageSurroundings } from "#src/components/workspace/chat/bubble/surroundings.ts";
import type { ChatInputSendResult } from "#src/components/workspace/chat/send-result.ts";
import { hearQuestion } from "#src/stores/chat/send/to-agent.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { waitingMessage } from "#src/utils/chat/turn-intent.ts";

interface OfficeQuestionProps {
  agentId: string;
  conversationId: string;
  /** Says these words in answer to that one question. */
  onAnswer: (text: string, questionItemId: string) => Promise<ChatInputSendResult>;
}
/** What an agent waits for, with the buttons that its chat has. */
export function OfficeQuestion({ agentId, conversationId, onAnswer }: OfficeQuestionProps) {
  const message = useChatStore(({ turnIdBySession, messagesByConv }) =>
    waitingMessage(turnIdBySession.get(conversationId) ?? "", messagesByConv[conversationId] ?? []),
  );
  // The page has the turns of chats that are open. Of others it first has to hear what is asked there.
  useEffect(() => void hearQuestion(agentId, conversationId), [agentId, conversationId]);
  return message && <Question {...{ agentId, conversationId, onAnswer, message }} />;
}

function Question({ agentId, conversationId, onAnswer, message }: OfficeQuestionProps & { message: Message }) {
  const surroundings: MessageSurroundings = {
    agentId,
    conversationId,
    // It goes there by its name, whatever is open elsewhere.
    isShown: () => true,
    // Without a question any more there is nothing to answer, and the next one is another.
    onSend: async (text, { intent } = {}) => intent?.kind === "answer" && onAnswer(text, intent.questionItemId),
  };
  return (
    <MessageContext value={surroundings}>
      <div className="peer/question -mx-4 grid shrink-0 grid-cols-1 gap-3 [--column-inset:1rem] empty:hidden">
        <OpenQuestions message={message} inside={[]} replies={replyPath(message, surroundings)} />
      </div>
    </MessageContext>
  );
}
