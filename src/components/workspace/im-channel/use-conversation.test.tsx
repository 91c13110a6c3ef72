import { act, cleanup, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { startChatDraftScopeLifecycle, useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { useConversation } from "./use-conversation.ts";

test("a message to a messenger is kept until it has left, and what is written meanwhile longer", async () => {
  const sending = Promise.withResolvers<void>();
  const client = { listChannelEvents: async () => [], sendFeishuMessage: () => sending.promise };
  useAuthStore.setState({ userInfo: { sub: "u1" } as never });
  useConnectionStore.setState({ phase: "connected", targetSn: "MVT1", result: connectionTo("MVT1", client) });
  const end = startChatDraftScopeLifecycle();
  onTestFinished(() => {
    cleanup();
    end();
    useDraftStore.getState().clearAll();
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
    useAuthStore.setState({ userInfo: null });
  });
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
