import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { draftsForTest } from "#test/support/drafts-for-test.ts";
import { useConversation } from "./use-conversation.ts";

test("a message to a messenger is kept until it has left, and what is written meanwhile longer", async () => {
  const sending = Promise.withResolvers<void>();
  const client = { listChannelEvents: async () => [], sendFeishuMessage: () => sending.promise };
  draftsForTest(client);
  const open = (channelId: number) => renderHook(() => useConversation(channelId, "Lark")).result;
  const [lark, other] = [open(1), open(2)];
  /** What the next page finds. */
  const kept = () => Object.values(useDraftStore.getState().draftsByConv);
  act(() => lark.current.setDraft("We take the early one"));
  act(() => other.current.setDraft("Hello"));
  expect([lark.current.draft, kept()]).toEqual(["We take the early one", ["We take the early one", "Hello"]]);
  let sent = Promise.resolve<unknown>(undefined);
  act(() => void (sent = lark.current.send()));
  await act(async () => {
    sending.resolve();
    await sent;
  });
  expect([lark.current.draft, kept()]).toEqual(["", ["Hello"]]);
  act(() => void (sent = other.current.send()));
  act(() => other.current.setDraft("Hello again"));
  await act(() => sent);
  expect(kept()).toEqual(["Hello again"]);
});
