import { expect, onTestFinished, test, vi } from "vitest";
import { snKey } from "#shared/device-serial.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { until } from "#test/support/until.ts";
import { taskKey } from "#src/utils/schedule/job.ts";
import { refreshTasks, useTaskStore } from "../schedules/tasks.ts";
import { useWorkspaceStore } from "../workspace/index.ts";
import { t } from "#src/i18n/chat.ts";
import { showNoticesWith } from "#src/utils/notices.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { newAgentDraftKey } from "#src/utils/chat/composer-keys.ts";
import { armDeliveryReceipt } from "./delivery/receipts.ts";
import { getDraft, startChatDraftScopeLifecycle, useDraftStore } from "./drafts/index.ts";
import { refuseMessage } from "./events/errors.ts";
import { agentForm, taskForm } from "./drafts/form-names.ts";
import { formEntry } from "./drafts/own-entry.ts";
import { unsentWords } from "./kept/unsent-entry.ts";
import { currentChatPrincipalNamespace } from "./principal.ts";
import { acceptDeletion } from "./sessions/deletion.ts";
import { followAgents } from "./sessions/missed-deletions.ts";
import { useChatStore } from "./store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";

const SESSION = "morvane:u1:main:s1";
const TYPED = "typed ".repeat(20_000);
const message = (id: string, userStatus: Message["userStatus"]): Message => ({
  id,
  role: "user",
  content: `Text ${id}`,
  createdAt: "",
  ...(userStatus && { userStatus }),
});

async function writing() {
  const { device } = await chatForTest();
  onTestFinished(() => useDraftStore.getState().clearAll());
  onTestFinished(startChatDraftScopeLifecycle());
  useDraftStore.getState().setDraft(SESSION, TYPED);
  const messages = [message("1", "sent"), message("4", "queued"), message("2", "failed"), message("3", "queued")];
  // The user has moved the last one up.
  const messageQueue = { [SESSION]: ["3", "4"] };
  useChatStore.setState({ messagesByConv: { [SESSION]: messages }, messageQueue, activeConversationId: SESSION });
  return device;
}

test("what was still to be sent in a chat that another client deletes goes into the agent's next chat", async () => {
  const { sn } = await writing();
  const next = newAgentDraftKey("u1", sn, "main");
  const files = Array.from({ length: 9 }, (_, at) => ({ type: "file", name: `${at}.txt` }));
  const sentFile = { type: "file", name: "sent.txt" };
  useChatStore.setState(({ messagesByConv }) => ({
    composerAttachmentKey: SESSION,
    pendingAttachments: files,
    messagesByConv: {
      [SESSION]: messagesByConv[SESSION]!.map((one) => ({
        ...one,
        ...(one.id === "3" && { attachments: [sentFile] }),
      })),
    },
  }));
  const told = vi.fn();
  onTestFinished(showNoticesWith({ info: told, warning: told, error: told }));
  // It left when the deletion ended the answer before it.
  armDeliveryReceipt({ turnId: "t3", agentId: "main", sessionId: SESSION, convId: SESSION, userMsgId: "3" }, () => {});
  acceptDeletion(SESSION);
  expect(refuseMessage("t3", { code: "turn_admission_failed" })).toBe(true);
  expect(told.mock.calls.map(([text]) => text)).toEqual([t("chat:session.unsentKept")]);
  expect([getDraft(next), getDraft(SESSION)]).toEqual([`Text 2\nText 3\nText 4\n${TYPED}`, ""]);
  expect(useChatStore.getState()).toMatchObject({
    activeConversationId: null,
    locallyDeletedSessionIds: [SESSION],
    composerAttachmentsByKey: { [next]: [...files, sentFile] },
    pendingAttachments: [],
  });
});

test("a chat that the device no longer has is listed until what was to be sent there stands in the next one", async () => {
  const device = await writing();
  const { sn } = device;
  device.fail(`GET /api/v1/chat/agents/main/sessions/${encodeURIComponent(SESSION)}`, { status: 503 });
  const next = newAgentDraftKey("u1", sn, "main");
  const { fetchSessions, loadChatSessionHistory } = useChatStore.getState();
  const gone = { id: SESSION, agentId: "main", title: "Gone", lastMessage: "", updatedAt: 1, isRead: true };
  useChatStore.setState({ conversationsByAgent: { main: [gone] } });
  await fetchSessions("main");
  expect(useChatStore.getState().conversationsByAgent["main"]).toEqual([gone]);
  expect([await loadChatSessionHistory("main", SESSION), await loadChatSessionHistory("main", SESSION)]).toEqual([
    false,
    false,
  ]);
  await fetchSessions("main");
  expect([getDraft(next), getDraft(SESSION)]).toEqual([`Text 2\nText 3\nText 4\n${TYPED}`, ""]);
  expect(useChatStore.getState()).toMatchObject({
    conversationsByAgent: { main: [] },
    messagesByConv: { [SESSION]: [message("1", "sent")] },
  });
});

test("what was written in chats, to agents and in forms that were deleted meanwhile moves on with the next lists", async () => {
  const { device, client } = await chatForTest({ agents: [{ id: "main", name: "Tolv", isMain: true }] });
  onTestFinished(startChatDraftScopeLifecycle());
  onTestFinished(followAgents());
  onTestFinished(() => {
    useDraftStore.getState().clearAll();
    useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true);
    useTaskStore.setState(useTaskStore.getInitialState(), true);
  });
  const { id: there } = await client.createChatSession("main");
  const { setDraft } = useDraftStore.getState();
  const next = newAgentDraftKey("u1", device.sn, "main");
  const left = (now: string) => JSON.stringify({ was: {}, now: { prompt: now } });
  setDraft(there, "Still there");
  setDraft("morvane:u1:main:gone", "In a chat");
  await useChatStore.getState().fetchSessions("main");
  await until(() => getDraft(next) === "In a chat");

  setDraft("morvane:u1:eve:s1", "To Eve");
  setDraft(formEntry(agentForm("soul", `${snKey(device.sn)}/eve`)), left("You are Eve"));
  await useWorkspaceStore.getState().fetchAgents();
  await until(() => getDraft(next).includes("You are Eve"));

  setDraft(formEntry(taskForm(taskKey("main", "t1"))), left("Read the post"));
  await refreshTasks(client);
  await until(() => getDraft(next).includes("Read the post"));
  expect(useDraftStore.getState().draftsByConv).toEqual({
    [there]: "Still there",
    [next]: "Read the post\nYou are Eve\nTo Eve\nIn a chat",
  });
});

test("who deletes a chat is told of all that was still to be said there, in each window", async () => {
  const { sn } = await writing();
  useDraftStore.getState().setDraft(SESSION, "typed");
  const kept = { at: 1, window: "another", owner: currentChatPrincipalNamespace(), deviceSn: sn, convId: SESSION };
  const others = [SESSION, "morvane:u1:main:s2"].map((convId) => ({
    ...kept,
    convId,
    message: message(convId, "queued"),
  }));
  storage.setObject(STORAGE_KEYS.unsentMessages, others);
  expect(unsentWords(SESSION)).toBe(`Text 4\nText 2\nText 3\nText ${SESSION}\ntyped`);
});
