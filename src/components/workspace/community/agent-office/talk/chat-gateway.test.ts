import { expect, onTestFinished, test } from "vitest";
import { useChatStore } from "#src/stores/chat/store.ts";
import { officeAgentCommands } from "./chat-gateway.ts";

test("a command whose place another one has taken is told to have arrived, so that nobody sends it again", async () => {
  const { sendToAgent } = useChatStore.getState();
  onTestFinished(() => useChatStore.setState({ sendToAgent }));
  const ready = Promise.withResolvers<void>();
  useChatStore.setState({
    sendToAgent: async (_, { text, onAccepted }) => {
      await ready.promise;
      onAccepted?.("c", text);
      return { ok: true, conversationId: "c", userMessageId: text };
    },
  });
  const arrived: string[] = [];
  const say = (text: string) =>
    officeAgentCommands.dispatch("main", text, [], { onAccepted: () => void arrived.push(text) });
  const first = say("one");
  void say("two");
  ready.resolve();
  await first;
  expect(arrived).toEqual(["one", "two"]);
  officeAgentCommands.stopObserving("main");
});
