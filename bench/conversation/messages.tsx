import { MessageBubble } from "#src/components/workspace/chat/bubble/message-bubble.tsx";
import type { Message } from "#src/utils/chat/timeline/records.ts";

const words = "The boiler was serviced in spring, and its pressure has been stable since then. ".split(" ");
const sentence = (length: number) => Array.from({ length }, (_, at) => words[at % words.length]).join(" ");

/** A full window: questions, short answers and long ones with lists. */
export const messages: Message[] = Array.from({ length: 2000 }, (_, at) => {
  const isUser = at % 2 === 0;
  const answer = `${sentence((at * 37) % 160)}\n\n- one\n- **two**\n\n${sentence(at % 40)}`;
  return {
    id: `m${at}`,
    role: isUser ? "user" : "agent",
    content: isUser ? sentence(4 + (at % 9)) : answer,
    createdAt: "",
    ...(!isUser && { agentStatus: "done", turnId: `t${at}` }),
  };
});

/** The stripe at its left says where a row is drawn. */
export const row = (message: Message) => (
  <div className="row" id={`row-${message.id}`} style={{ borderLeft: "24px solid #ff0000" }}>
    <MessageBubble message={message} />
  </div>
);
