import { expect, onTestFinished, test, vi } from "vitest";
import { useConnectionStore } from "../connection/index.ts";
import "./all-flows.ts";
import { chatFlows } from "./flows.ts";
import { forgetRetries, isQueueResting, tryQueueAgain } from "./queue/send-later.ts";
import { useChatStore } from "./store.ts";

const A = "morvane:u1:main:a";

test("nothing of the chats that were let go happens later", () => {
  vi.useFakeTimers();
  useConnectionStore.setState({ phase: "connected" });
  onTestFinished(() => {
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
    vi.useRealTimers();
  });
  const hear = () => {
    for (const text of ["High ", "tide"]) {
      const said = { type: "text.delta", turn_id: "t1", data: { text, item_id: "i1", index: 0 } } as const;
      chatFlows.applyChatEvent(said, { sessionId: A, by: "server" });
    }
    tryQueueAgain(A);
  };
  hear();
  const waiting = vi.getTimerCount();
  useChatStore.getState().scrub();
  expect([waiting, vi.getTimerCount()]).toEqual([2, 0]);
  // What the next chats say shows, too.
  hear();
  expect(vi.getTimerCount()).toBe(2);
  useChatStore.getState().scrub();
});

test("without a connection all queues rest, however many there are", () => {
  onTestFinished(forgetRetries);
  const convIds = Array.from({ length: 100 }, (_, at) => `morvane:u1:main:${at}`);
  for (const convId of convIds) tryQueueAgain(convId);
  expect(convIds.filter(isQueueResting)).toHaveLength(100);
});
