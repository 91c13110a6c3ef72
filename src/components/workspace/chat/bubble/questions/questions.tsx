import { createContext, useContext, useMemo } from "react";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { useMessageContext } from "../surroundings.ts";
import { ApprovalPrompt } from "./approval-prompt.tsx";
import { Decisions } from "./decisions.tsx";
import { MessageChoices } from "./message-choices.tsx";
import { type ReplyPath, replyPath } from "./reply-path.ts";

/** The agent's message in which something stands that the user has said. */
export const HostMessage = createContext<Message | undefined>(undefined);

type OpenQuestionsProps = { message: Message; inside: readonly Message[]; replies: ReplyPath };

/** What an agent wants to know, unless it was answered within the turn: then it stands by its answer. */
export function OpenQuestions({ message, inside, replies }: OpenQuestionsProps) {
  const belongs = (by: string | undefined) => !inside.some(({ id }) => id === by);
  return (
    <>
      <Decisions message={message} replies={replies} belongs={belongs}>
        <ApprovalPrompt message={message} replies={replies} />
      </Decisions>
      <MessageChoices message={message} replies={replies} belongs={belongs} />
    </>
  );
}

/** The cards that a message of the user has answered. */
export function AnsweredQuestions({ answer }: { answer: Message }) {
  const message = useContext(HostMessage);
  return message ? <Answered message={message} answer={answer} /> : null;
}

function Answered({ message, answer }: { message: Message; answer: Message }) {
  const surroundings = useMessageContext();
  const replies = useMemo(() => replyPath(message, surroundings), [message, surroundings]);
  const shared = { message, replies, belongs: (by: string | undefined) => by === answer.id };
  return (
    <div className="-mx-(--column-inset) grid grid-cols-1 gap-3 not-empty:py-2">
      <Decisions {...shared} />
      <MessageChoices {...shared} />
    </div>
  );
}
