import { expect, onTestFinished, test } from "vitest";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { normalizeMeeting } from "#src/services/local-server/domains/meeting-record.ts";
import { useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useContextChatSessionStore } from "#src/stores/context-chat/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { attachMeetingToChat, takeMeetingFromChat } from "./open-chat.ts";

const labels = { quote: "Meeting", bySpeaker: "By speaker", untitled: "Untitled" };
const meeting = (id: string, more = {}) =>
  normalizeMeeting({ id, title: id, status: "done", agent_id: "main", summary_overall: `About ${id}`, ...more })!;

test("each meeting goes into the chat beside it once, and takes nothing of the user's own away", async () => {
  const { client, device } = await chatForTest();
  useWorkspaceStore.setState({ agents: [{ id: "main", name: "Tolv", isMain: true }] as never });
  onTestFinished(() => useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true));
  const ask = (one: ReturnType<typeof meeting>, isCurrent = () => true) =>
    attachMeetingToChat(one, labels, client, isCurrent);
  const beside = () => useContextChatSessionStore.getState().pointerFor(device.sn)?.conversationId ?? "";
  const staged = () => (useChatStore.getState().pendingQuotesByConv[beside()] ?? []).map(({ text }) => text);

  expect(await ask(meeting("roof"))).toBe(true);
  const chat = beside();
  useChatStore.setState({ capabilitiesByConv: { [chat]: { multipleQuotes: true } } });
  useChatStore.getState().addPendingQuote(chat, { role: "user", text: "mine", sourceMessageId: "m1" });
  await Promise.all([ask(meeting("roof")), ask(meeting("roof"))]);
  expect([beside(), staged()]).toEqual([chat, ["【Meeting】roof\n\nAbout roof", "mine"]]);

  // Another meeting takes the place of the first.
  await ask(meeting("pipe", { summary_overall: "", summary_per_speaker_json: '{"S1":"asks","S2":""}' }));
  expect([beside(), staged()]).toEqual([chat, ["mine", "【Meeting】pipe\n\n【By speaker】\n- S1：asks"]]);

  await expect(ask(meeting("empty", { summary_overall: "" }))).rejects.toThrow("nothing to quote");
  await expect(ask(meeting("lost", { agent_id: "gone" }))).rejects.toThrow("agent unavailable");
  expect(await ask(meeting("late"), () => false)).toBe(false);
  expect([beside(), staged().length]).toEqual([chat, 2]);

  // Whoever leaves the page in the middle of a question about it finds both again.
  useDraftStore.getState().setDraft(chat, "Who mends");
  takeMeetingFromChat("pipe");
  expect(staged().length).toBe(2);
  useDraftStore.getState().setDraft(chat, "");
  takeMeetingFromChat("pipe");
  expect(staged()).toEqual(["mine"]);

  // A new chat is one, though the old one is there.
  expect(await attachMeetingToChat(meeting("roof"), labels, client, () => true, true)).toBe(true);
  expect([beside() === chat, staged()]).toEqual([false, ["【Meeting】roof\n\nAbout roof"]]);
});
