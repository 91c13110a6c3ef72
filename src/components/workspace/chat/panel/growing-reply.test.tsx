import { act, cleanup, render } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import "#src/stores/chat/all-flows.ts";
import { chatFlows } from "#src/stores/chat/flows.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { MessageBubble } from "../bubble/message-bubble.tsx";
import { MessageContext } from "../bubble/surroundings.ts";
import { useConversationHistory } from "./use-conversation-history.ts";

const CONV = "morvane:u1:main:a";
const surroundings = { agentId: "main", conversationId: CONV };

test("the words of a running turn draw neither the list nor the turn anew, and all of them show", async () => {
  let drawn = 0;
  function Conversation() {
    drawn++;
    const { timelineMessages } = useConversationHistory("main", CONV);
    return (
      <MessageContext value={surroundings}>
        {timelineMessages.map((message) => (
          <MessageBubble key={message.id} message={message} />
        ))}
      </MessageContext>
    );
  }
  onTestFinished(() => {
    cleanup();
    chatFlows.scrub();
  });
  let fanout_seq = 0;
  const tell = (type: "text.delta" | "turn.end", data: Record<string, unknown>) =>
    act(async () => {
      chatFlows.applyChatEvent(
        { type, turn_id: "t1", fanout_seq: ++fanout_seq, data },
        { sessionId: CONV, by: "server" },
      );
      chatFlows.flushStreamBuffersNow();
    });
  const say = (text: string) => tell("text.delta", { item_id: "i1", index: 0, text });

  useChatStore.setState({ messagesByConv: { [CONV]: [] }, activeConversationId: CONV });
  const view = render(<Conversation />);
  await say("One");
  await view.findByText("One");
  const before = drawn;
  for (const word of [" two", " three", " four"]) await say(word);
  expect(view.container.textContent).toContain("One two three four");
  expect(drawn).toBe(before);
  await tell("turn.end", {});
  expect(drawn).toBeGreaterThan(before);
  expect(view.container.textContent).toContain("One two three four");
});
