import { expect, onTestFinished, test, vi } from "vitest";
import "./all-flows.ts";
import { chatFlows } from "./flows.ts";
import { useChatStore } from "./store.ts";

const A = "morvane:u1:main:a";

/** A conversation whose agent begins to answer. */
function answering() {
  chatFlows.clearAllStreamingFlush();
  onTestFinished(() => chatFlows.scrub());
  useChatStore.setState({ messagesByConv: { [A]: [] }, activeConversationId: A });
  let fanout_seq = 0;
  return {
    shown: () => useChatStore.getState().messagesByConv[A]?.flatMap(({ activities = [] }) => activities),
    say: (text: string) =>
      chatFlows.applyChatEvent(
        { type: "text.delta", turn_id: "t1", fanout_seq: fanout_seq++, data: { item_id: "i1", index: 0, text } },
        { sessionId: A, by: "server" },
      ),
  };
}

test("the words with which a reply begins show at once, those after them together", async () => {
  const { shown, say } = answering();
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

test("words show also after others that nobody needed any more", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { shown, say } = answering();
  say("One");
  say(" two");
  chatFlows.clearStreamingFlush(useChatStore.getState().messagesByConv[A]?.[0]?.id ?? "");
  vi.advanceTimersByTime(1000);
  say(" three");
  vi.advanceTimersByTime(1000);
  expect(shown()).toMatchObject([{ text: "One three" }]);
});
