import { expect, test } from "vitest";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import type { TurnFeedback } from "#src/stores/chat/turn-feedback.ts";
import { resolveChatTurnStatusRail, retainChatTurnStatusRailDuringHandoff } from "./rail.ts";
import { buildChatTurnStatusTimeline } from "./rail-rows.ts";
import { withSessionProcessingPlaceholder } from "./turn-surface.ts";

const user = (id: string, more: Partial<Message> = {}): Message => ({
  id,
  role: "user",
  content: id,
  createdAt: "",
  userStatus: "sending",
  turnId: "t",
  ...more,
});
const agent = (id: string, more: Partial<Message> = {}): Message => ({
  id,
  role: "agent",
  content: "",
  createdAt: "",
  agentStatus: "thinking",
  turnId: "t",
  ...more,
});
const feedback: TurnFeedback = {
  turnId: "t",
  anchorUserMsgId: "u",
  convId: "c",
  agentId: "main",
  phase: "preparing",
  startedAt: 1,
  displayContent: "Hello",
};
const place = { convId: "c", agentId: "main", activeTurnId: "t" };

type Case = {
  messages: Message[];
  feedback?: TurnFeedback;
  processing?: boolean;
  hasStreamingBuffer?: boolean;
  rows: string[];
};

/** Rows as "id" or, for the rail, its phase. */
const cases: Record<string, Case> = {
  "stands under the message and shows it as sent": { messages: [user("u")], feedback, rows: ["u sent", "preparing"] },
  "stands in for the agent's empty message": {
    messages: [user("u"), agent("a")],
    feedback,
    rows: ["u sent", "confirmed_thinking"],
  },
  "stands at the end for a turn that nobody has asked for": {
    messages: [
      user("u", { userStatus: "read", turnId: "t0" }),
      agent("a0", { turnId: "t0", agentStatus: "done" }),
      agent("a"),
    ],
    rows: ["u read", "a0", "confirmed_thinking"],
  },
  "stands in for a turn that has no message": {
    messages: [user("u", { userStatus: "read" })],
    processing: true,
    rows: ["u read", "confirmed_thinking"],
  },
  "shows the text of a message that isn't there yet": {
    messages: [],
    feedback: { ...feedback, convId: null },
    rows: ["chat-turn-status-user:main sent", "preparing"],
  },
  "leaves with the first word": {
    messages: [user("u"), agent("a", { agentStatus: "streaming", streamingContent: "H" })],
    feedback,
    rows: ["u sending", "a"],
  },
  "leaves with a word that only the buffer holds": {
    messages: [user("u"), agent("a")],
    feedback,
    hasStreamingBuffer: true,
    rows: ["u sending", "a"],
  },
  "isn't there without a turn": {
    messages: [user("u", { userStatus: "read" }), agent("a", { agentStatus: "done", content: "Hi" })],
    rows: ["u read", "a"],
  },
};

test.for(Object.entries(cases))("the status rail %s", ([, { messages, processing = false, rows, ...given }]) => {
  const shown = withSessionProcessingPlaceholder(messages, processing);
  const model = resolveChatTurnStatusRail({ feedback: undefined, ...given, ...place, messages: shown });
  const built = buildChatTurnStatusTimeline(messages, model).map((row) =>
    "model" in row ? (row.model as { phase: string }).phase : [row.id, row.userStatus].filter(Boolean).join(" "),
  );
  expect(built).toEqual(rows);
});

test("the rail stays while a send passes over to its turn, and no longer", () => {
  const previous = resolveChatTurnStatusRail({ ...place, messages: [user("u")], feedback })!;
  const cold = { ...previous, convId: null };
  const handoff = {
    ...place,
    previous,
    resolved: undefined,
    messages: [user("u", { userStatus: "sent" })],
    terminalTurnId: undefined,
    activeTurnId: "t" as string | undefined,
    coldSendTargetConvId: undefined as string | undefined,
    visibleSendPending: false,
  };
  const kept = (change: Partial<typeof handoff> | { terminalTurnId: string }) =>
    retainChatTurnStatusRailDuringHandoff({ ...handoff, ...change });
  expect(kept({})).toBe(previous);
  expect(kept({ previous: cold, coldSendTargetConvId: "c" })).toEqual(previous);
  const gone = [
    { previous: cold, coldSendTargetConvId: "other" },
    { convId: "other" },
    { agentId: "other" },
    { terminalTurnId: "t" },
    { messages: [user("u", { userStatus: "failed" })] },
    { messages: [user("u"), agent("a", { agentStatus: "done" })] },
    // The user has stopped it before it left.
    { messages: [user("before", { userStatus: "read" })], activeTurnId: undefined },
  ];
  expect(gone.map(kept)).toEqual(gone.map(() => undefined));
});
