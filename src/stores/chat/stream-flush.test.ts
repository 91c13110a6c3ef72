import { expect, onTestFinished, test } from "vitest";
import "./all-flows.ts";
import { chatFlows } from "./flows.ts";
import { useChatStore } from "./store.ts";

test("the words with which a reply begins show at once, those after them together", async () => {
  const convId = "morvane:u1:main:a";
  chatFlows.clearAllStreamingFlush();
  onTestFinished(() => chatFlows.scrub());
  useChatStore.setState({ messagesByConv: { [convId]: [] }, activeConversationId: convId });
  const shown = () => useChatStore.getState().messagesByConv[convId]?.flatMap(({ activities = [] }) => activities);
  let fanout_seq = 0;
  const say = (text: string) =>
    chatFlows.applyChatEvent(
      { type: "text.delta", turn_id: "t1", fanout_seq: fanout_seq++, data: { item_id: "i1", index: 0, text } },
      { sessionId: convId, by: "server" },
    );
  say("One");
  expect(shown()).toMatchObject([{ text: "One" }]);
  let writes = 0;
  onTestFinished(
    useChatStore.subscribe(({ messagesByConv: now }, { messagesByConv: before }) => {
      if (now !== before) writes += 1;
    }),
  );
  for (const word of [" two", " three", " four"]) say(word);
  expect(writes).toBe(0);
  await expect.poll(shown).toMatchObject([{ text: "One two three four" }]);
  expect(writes).toBe(1);
});
