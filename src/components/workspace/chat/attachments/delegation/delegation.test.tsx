import { cleanup, render, screen, within } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, onTestFinished, test } from "vitest";
import type { Step } from "#sim/device/scenario/steps.ts";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { i18n } from "#src/i18n/index.ts";
import type { DelegationEntry } from "#src/services/local-server/domains/delegations.ts";
import { useDelegationStateStore } from "#src/stores/chat/delegation-state.ts";
import { chatFlows } from "#src/stores/chat/flows.ts";
import { rememberEndedTurn } from "#src/stores/chat/endings/ended-turns.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { forgetTurns } from "#src/stores/chat/turn-record.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { until } from "#test/support/until.ts";
import { DelegationBanner } from "./delegation-banner.tsx";
import { inferUnscopedDelegationTurnId, pickDelegationEntry, pickDelegationEntryForCancellation } from "./entries.ts";
import { countDelegationOutcomes, delegationOutcomeLabel } from "./outcomes.ts";

const CONV = "morvane:u1:main:a";

const entry = (delegation_id: string, more: Partial<DelegationEntry> = {}): DelegationEntry => ({
  delegation_id,
  session_id: CONV,
  task_count: 1,
  updated_at: 1000,
  tasks: [{ index: 0, goal: "Read" }],
  ...more,
});
const projection = (goal: string | undefined, more = {}) => ({
  turnId: "t1",
  updatedAt: 1000,
  tasks: new Map([[0, { taskIndex: 0, ...(goal !== undefined && { goal }) }]]),
  ...more,
});

test.each<[string, DelegationEntry, string | undefined]>([
  ["the turn that it names", entry("a", { turn_id: "t9" }), "t9"],
  ["the turn on screen", entry("a"), "t1"],
  ["no turn when it is too old", entry("a", { updated_at: 11_001 }), undefined],
  ["no turn when a goal is missing", entry("a", { tasks: [{ index: 0, goal: "Read" }, { index: 1 }] }), undefined],
  ["no turn without tasks", entry("a", { tasks: [] }), undefined],
])("a row of the device belongs to %s", (_name, row, turnId) => {
  expect(inferUnscopedDelegationTurnId(row, [row], projection("Read"))).toBe(turnId);
  if (!row.turn_id) expect(inferUnscopedDelegationTurnId(row, [row, entry("b")], projection("Read"))).toBeUndefined();
});

test("the log of a task is looked for in its turn, then by its number, then in the newest row", () => {
  const rows = [
    entry("other", { session_id: "x", turn_id: "t1" }),
    entry("old", { tasks: [] }),
    entry("new", { tasks: [], updated_at: 2000 }),
    entry("turn", { turn_id: "t1", tasks: [] }),
    entry("numbered", { tasks: [{ index: 3 }] }),
  ];
  const pick = (turnId: string | undefined, index: number) => pickDelegationEntry(rows, CONV, turnId, index);
  expect([pick("t1", 3), pick("t2", 3), pick(undefined, 7)].map((row) => row?.delegation_id)).toEqual([
    "turn",
    "numbered",
    "new",
  ]);
  expect(pickDelegationEntry(rows, "nowhere", "t1", 0)).toBeUndefined();
});

test.each<[string, DelegationEntry[], ReturnType<typeof projection>, string | undefined]>([
  ["the only row of the turn", [entry(" a ", { turn_id: "t1" }), entry("b")], projection("Read"), "a"],
  [
    "none of two rows of the turn",
    [entry("a", { turn_id: "t1" }), entry("b", { turn_id: "t1" })],
    projection("Read"),
    undefined,
  ],
  ["the only row that names no turn", [entry("a", { turn_id: "t2" }), entry("b")], projection(undefined), "b"],
  [
    "the row with the same goals",
    [entry("a"), entry("b", { tasks: [{ index: 0, goal: "Write" }] })],
    projection("Write"),
    "b",
  ],
  ["none of two with the same goals", [entry("a"), entry("b")], projection("Read"), undefined],
  ["none when no goal is known", [entry("a"), entry("b")], projection(undefined), undefined],
  ["no other conversation", [entry("a", { session_id: "x" }), entry("  ")], projection("Read"), undefined],
])("cancelled is %s", (_name, rows, shown, id) => {
  expect(pickDelegationEntryForCancellation(rows, CONV, shown)?.delegation_id).toBe(id);
});

test.each([
  [["completed", "running", undefined], "3 tasks done"],
  [["failed", "interrupted", "done", "timeout"], "1 done · 1 stopped · 2 failed"],
  [["error"], "1 failed"],
])("tasks that ended as %j are summed up as %s", (statuses, label) => {
  expect(delegationOutcomeLabel(countDelegationOutcomes(statuses), i18n.t)).toBe(label);
});

const team: Step[] = [{ delegate: [{ goal: "Read", hold: "reading" }, { goal: "Write" }] }, { say: "Both are back." }];

async function openBanner() {
  const home = await chatForTest({ sessions: [{ agent: "main", id: CONV }], turns: [{ steps: team }] });
  useWorkspaceStore.setState({ currentAgentId: "main" });
  onTestFinished(() => {
    useDelegationStateStore.getState().reset();
    useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true);
  });
  await useChatStore.getState().loadChatSessionHistory("main", CONV);
  useChatStore.getState().setActiveConversation(CONV);
  onTestFinished(chatFlows.startChatConnection());
  await until(() => chatFlows.getChatClient().isConnected());
  void useChatStore.getState().sendMessage("Go", "main");
  await home.world.holds.held("reading");
  onTestFinished(cleanup);
  const asked = (what: string) => home.world.journal.entries.filter(({ path }) => path.endsWith(what)).length;
  const frames = (type: string) => home.world.journal.entries.filter(({ frame }) => frame?.type === type).length;
  const stopAll = async (meanwhile = () => {}) => {
    render(
      <KitProvider>
        <DelegationBanner agentId="main" conversationId={CONV} />
      </KitProvider>,
    );
    const banner = await screen.findByTestId("delegation-banner");
    await within(banner).findByText("Write");
    await userEvent.click(within(banner).getByRole("button", { name: "Stop all helpers" }));
    const confirm = await screen.findByRole("button", { name: "Stop them" });
    meanwhile();
    await userEvent.click(confirm);
    await until(() => screen.queryByTestId("delegation-banner") === null);
  };
  return { home, asked, frames, stopAll };
}

test("a page that came late sees who is at work, and stopping them stops their turn", async () => {
  const { asked, frames, stopAll } = await openBanner();
  await stopAll();
  expect([frames("chat.cancel"), asked("/cancel")]).toEqual([1, 0]);
});

test("sub-agents whose turn has ended are stopped by themselves", async () => {
  const { home, asked, frames, stopAll } = await openBanner();
  await stopAll(() => useChatStore.setState({ turnIdBySession: new Map() }));
  expect([frames("chat.cancel"), asked("/cancel")]).toEqual([0, 1]);
  home.world.holds.release("reading");
});

test("nobody is at work any more for a turn that is over and of which the device lists nothing", async () => {
  await chatForTest({ sessions: [{ agent: "main", id: CONV }] });
  onTestFinished(() => {
    cleanup();
    useDelegationStateStore.getState().reset();
    forgetTurns(["t"]);
  });
  const task = { session_id: CONV, turn_id: "t", task_index: 0, task_count: 2, goal: "Read", status: "completed" };
  useDelegationStateStore.getState().applyStatusEvent(task, 1);
  useChatStore.setState({ turnIdBySession: new Map([[CONV, "t"]]) });
  render(
    <KitProvider>
      <DelegationBanner agentId="main" conversationId={CONV} />
    </KitProvider>,
  );
  await screen.findByTestId("delegation-banner");
  rememberEndedTurn("t");
  useChatStore.setState({ turnIdBySession: new Map() });
  await until(() => screen.queryByTestId("delegation-banner") === null);
});
