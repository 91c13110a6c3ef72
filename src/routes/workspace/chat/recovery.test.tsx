import { useLocation } from "@tanstack/react-router";
import { act, cleanup } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { newAgentDraftKey } from "#src/utils/chat/composer-keys.ts";
import { getDraft, startChatDraftScopeLifecycle, useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { markConversationUnavailable } from "#src/stores/chat/sessions/availability.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { useConversationRecovery } from "./recovery.ts";

const GONE = "morvane:u1:main:gone";

function Chat() {
  const { conversationId = null } = useLocation().search as { conversationId?: string };
  useConversationRecovery("main", conversationId);
  return null;
}

test("what is typed while the page still leads away from a chat that is gone goes along, too", async () => {
  const { device, world } = await chatForTest();
  onTestFinished(cleanup);
  onTestFinished(() => useDraftStore.getState().clearAll());
  onTestFinished(startChatDraftScopeLifecycle());
  const router = await renderInRouter(<Chat />, `/workspace/chat/main?conversationId=${GONE}`);
  const { setDraft } = useDraftStore.getState();
  setDraft(GONE, "Typed before");
  device.fail("GET /api/v1/chat/agents/main/sessions", { hold: "list" });
  await useChatStore.getState().loadChatSessionHistory("main", GONE);
  await world.holds.held("list");
  setDraft(GONE, "typed since");
  world.holds.release("list");
  await expect.poll(() => router.state.location.search).toEqual({});
  const next = newAgentDraftKey("u1", device.sn, "main");
  await expect.poll(() => [getDraft(GONE), getDraft(next)]).toEqual(["", "Typed before\ntyped since"]);
});

test("a chat that is gone doesn't lead to another one that is gone, too", async () => {
  await chatForTest();
  onTestFinished(cleanup);
  const also = `${GONE}-too`;
  const listed = [GONE, also].map((id) => ({ id, title: "", agentId: "main", lastMessage: "", updatedAt: 1 }));
  useChatStore.setState({ conversationsByAgent: { main: listed }, sessionsFetchedAtByAgent: { main: 1 } });
  markConversationUnavailable(also);
  const router = await renderInRouter(<Chat />, `/workspace/chat/main?conversationId=${GONE}`);
  act(() => markConversationUnavailable(GONE));
  await expect.poll(() => (router.state.location.search as { conversationId?: string }).conversationId).not.toBe(GONE);
  expect(router.state.location.search).toEqual({});
});
