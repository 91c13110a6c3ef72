import { onTestFinished } from "vitest";
import { isRecord } from "#shared/readers.ts";
import type { Scenario } from "#sim/device/scenario/steps.ts";
import { useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { chatFlows } from "#src/stores/chat/flows.ts";
import { currentChatPrincipalNamespace } from "#src/stores/chat/principal.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { chatForTest } from "./chat-for-test.ts";
import { until } from "./until.ts";

/** Two conversations of the agent "main"; the first one is shown. */
export const [A, B] = ["morvane:u1:main:a", "morvane:u1:main:b"] as const;

export const messagesOf = (convId: string = A): Message[] => useChatStore.getState().messagesByConv[convId] ?? [];
export const replyIn = (convId?: string): Message | undefined =>
  messagesOf(convId).findLast(({ role }) => role === "agent");

/** A page on which the first conversation is open, with the socket that follows what is shown. */
export async function openChat(scenario: Partial<Scenario> = {}) {
  const home = await chatForTest({ sessions: [A, B].map((id) => ({ agent: "main", id })), ...scenario });
  useWorkspaceStore.setState({ currentAgentId: "main" });
  onTestFinished(() => {
    useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true);
    useDraftStore.getState().clearAll();
  });
  await useChatStore.getState().loadChatSessionHistory("main", A);
  useChatStore.getState().setActiveConversation(A);
  onTestFinished(chatFlows.startBackgroundLines());
  onTestFinished(chatFlows.sendQueuesOnConnection());
  onTestFinished(chatFlows.startChatConnection());
  // Before the device has said what one may do there, some of it isn't done.
  await until(() => chatFlows.getChatClient().isConnected() && useChatStore.getState().capabilitiesByConv[A]);
  const frames = (type: string) => home.world.journal.entries.filter(({ frame }) => frame?.type === type);
  /** What the messages that reached the device held. */
  const sent = (field: string, type = "chat.send") =>
    frames(type).map(({ frame }) => isRecord(frame?.data) && frame.data[field]);
  return { ...home, frames, sent };
}

/** Keeps unsent messages as every page does. The result loads the page anew: the next one has what this one kept. */
export function keepUnsent(): () => void {
  let end = chatFlows.startKeepingUnsent();
  onTestFinished(() => end());
  return () => {
    window.dispatchEvent(new Event("pagehide"));
    end();
    const kept = (storage.getObject(STORAGE_KEYS.unsentMessages) ?? []) as object[];
    useChatStore.getState().scrub();
    chatFlows.clearUnsent(currentChatPrincipalNamespace());
    const left = kept.map((one) => ({ ...one, window: "gone" }));
    if (left.length > 0) storage.setObject(STORAGE_KEYS.unsentMessages, left);
    end = chatFlows.startKeepingUnsent();
  };
}
