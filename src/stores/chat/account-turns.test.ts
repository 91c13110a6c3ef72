import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { delegationSummaryFromWire } from "#src/utils/chat/converters/delegation.ts";
import { isDelegationBatchTerminal, useDelegationStateStore } from "./delegation-state.ts";
import { useTurnStateStore } from "./turn-state.ts";

const turns = () => useTurnStateStore.getState();
const delegations = () => useDelegationStateStore.getState();

beforeEach(() => void vi.useFakeTimers({ now: 1000 }));
afterEach(() => {
  turns().reset();
  delegations().reset();
  vi.useRealTimers();
});

const turn = (session: string, id = `t-${session}`, more = {}) => ({ session_id: session, turn_id: id, ...more });
const running = () => [...turns().turnIdToSession].map(([id, session]) => `${session}:${id}`);

test("a turn enters, works and leaves; what is late or foreign changes nothing", () => {
  expect(turns().applyTurnStart(turn("s", "t1", { agent_id: "a", started_at: 5 }))).toBe(true);
  expect(turns().applyTurnStart(turn("other", "t1"))).toBe(false);
  turns().applyTurnProgress("s", "tool", "web_search", 9);
  turns().applyTurnProgress("s", "replying", undefined, 7);
  turns().applyTurnProgress("s", "done");
  turns().applyTurnProgress("other", "thinking");
  expect(turns().turnPhaseBySession).toEqual(new Map([["s", { phase: "replying" }]]));
  expect(turns().turnTimingBySession).toEqual(new Map([["s", { turnId: "t1", startedAt: 5, lastActivityAt: 9 }]]));

  expect(turns().applyTurnStart(turn("s", "t2"))).toBe(true);
  turns().applyTurnEnd({ turn_id: "t1" });
  turns().applyTurnEnd({ turn_id: "t2", session_id: "other" });
  expect(running()).toEqual(["s:t2"]);
  turns().applyTurnEnd({ turn_id: "t2" });
  expect([turns().turnStateBySession.size, turns().agentBySession.size, running()]).toEqual([0, 0, []]);
});

test("no more than 128 sessions run", () => {
  const active = Array.from({ length: 200 }, (_, at) => turn(`s${at}`));
  turns().applyTurnSnapshot([null, { session_id: "x" }, ...active]);
  expect(turns().turnStateBySession.size).toBe(128);
  expect([turns().applyTurnStart(turn("new")), turns().applyTurnStart(turn("s1", "again"))]).toEqual([false, true]);
});

test("a snapshot speaks for all sessions, or only for those that it names", () => {
  turns().applyTurnStart(turn("a", "ta", { started_at: 5 }));
  turns().applyTurnStart(turn("b"));
  turns().applyTurnSnapshot([turn("a", "ta", { phase: "hologram" })], { preserveExisting: true });
  expect([running(), turns().turnTimingBySession.get("a")?.startedAt]).toEqual([["b:t-b", "a:ta"], 5]);
  turns().applyTurnSnapshot([turn("c")], { scopeSessionIds: new Set(["a"]) });
  expect(running()).toEqual(["b:t-b"]);
  turns().applyTurnSnapshot([turn("c", "tc", { phase: "tool", tool_name: "x" })]);
  expect(running()).toEqual(["c:tc"]);
  expect(turns().turnPhaseBySession.get("c")).toEqual({ phase: "tool", toolName: "x" });
  turns().clearSession("c", "another turn");
  turns().clearSession("", "tc");
  expect(running()).toEqual(["c:tc"]);
  turns().clearSession("c");
  expect(running()).toEqual([]);
});

const task = (index: number, status: string, more = {}) => ({
  session_id: "s",
  turn_id: "t1",
  task_index: index,
  task_count: 2,
  status,
  ...more,
});
const batch = () => delegations().delegationsBySession.get("s");
const statuses = () => [...(batch()?.tasks.values() ?? [])].map(({ taskIndex, status }) => `${taskIndex} ${status}`);

test("tasks report in any order, and an ended one stays ended", () => {
  delegations().applyStatusEvent(task(1, "running", { goal: "Read" }), 10);
  delegations().applyStatusEvent(task(0, "completed"), 5);
  delegations().applyStatusEvent(task(0, "running", { tool: "web" }), 6);
  delegations().applyStatusEvent(task(1, "failed"), 9);
  delegations().applyStatusEvent(task(32, "running"), 11);
  expect([statuses(), batch()?.updatedAt, isDelegationBatchTerminal(batch()!)]).toEqual([
    ["1 running", "0 completed"],
    10,
    false,
  ]);
  delegations().applyTaskStatusPoll("s", [
    { index: 1, status: "running" },
    { index: 1, status: "timeout" },
    { index: 5, status: "done" },
  ]);
  expect([statuses(), isDelegationBatchTerminal(batch()!)]).toEqual([["1 timeout", "0 completed"], true]);
  expect(batch()?.tasks.get(1)?.goal).toBe("Read");
});

test("a newer batch takes the place of the old one, an older one doesn't", () => {
  delegations().applyStatusEvent(task(0, "running", { kind: "team" }), 10);
  delegations().applyStatusEvent(task(1, "running", { turn_id: "t0" }), 9);
  expect(batch()?.turnId).toBe("t1");
  delegations().applyStatusEvent(task(1, "running", { turn_id: "t2" }), 11);
  expect(batch()?.turnId).toBe("t2");
  expect([statuses(), batch()?.kind]).toEqual([["1 running"], undefined]);
});

test("tasks that are handed on once more in the same turn stand by themselves", () => {
  const by = (subagent_id: string, index: number, status: string, ts: number) =>
    delegations().applyStatusEvent(task(index, status, { subagent_id }), ts);
  by("a", 0, "running", 10);
  by("b", 1, "completed", 11);
  by("c", 0, "running", 12);
  // As long as one is at work, another sub-agent under its number goes on with it.
  expect(statuses()).toEqual(["0 running", "1 completed"]);
  by("c", 0, "completed", 13);
  by("b", 1, "running", 14);
  by("d", 0, "completed", 14);
  expect(isDelegationBatchTerminal(batch()!)).toBe(true);
  by("e", 0, "running", 12);
  expect(isDelegationBatchTerminal(batch()!)).toBe(true);
  by("e", 0, "running", 15);
  expect([statuses(), batch()?.turnId, batch()?.taskCount]).toEqual([["0 running"], "t1", 2]);
});

test("what was put away comes back only with something newer", () => {
  delegations().applyStatusEvent(task(0, "running"), 100);
  delegations().clearSession("s");
  delegations().applyStatusEvent(task(0, "running"), 100);
  expect(batch()).toBeUndefined();
  delegations().applyStatusEvent(task(0, "running"), 101);
  delegations().applyStatusEvent(task(1, "running"), 99);
  expect(statuses()).toEqual(["0 running", "1 running"]);
});

test("the device's list fills gaps and takes back nothing that arrived since it was asked for", () => {
  const entry = {
    delegation_id: "d",
    session_id: "s",
    turn_id: "t1",
    kind: "delegation",
    task_count: 3,
    updated_at: 50,
  };
  const listed = [0, 1, 2].map((index) => ({ task_index: index, goal: `Goal ${index}`, status: "running" }));
  delegations().applyStatusEvent(task(0, "completed"), 40);
  vi.setSystemTime(2000);
  delegations().applyStatusEvent(task(1, "interrupting"), 41);
  delegations().applySnapshot(
    [
      { ...entry, tasks: listed },
      { ...entry, session_id: "other" },
    ],
    1500,
    "s",
  );
  expect(statuses()).toEqual(["0 completed", "1 interrupting", "2 running"]);
  expect(batch()).toMatchObject({ delegationId: "d", taskCount: 3, updatedAt: 50 });
  delegations().applySnapshot([{ ...entry, delegation_id: "d2", turn_id: "t2", updated_at: 60 }], 1500, "s");
  expect(batch()?.turnId).toBe("t1");
  delegations().applySnapshot([{ ...entry, delegation_id: "d2", turn_id: "t2", updated_at: 60 }], 2500, "s");
  expect([batch()?.turnId, statuses()]).toEqual(["t2", []]);
});

test("a stored summary reads at most 32 tasks and counts what it was told", () => {
  const tasks = Array.from({ length: 40 }, (_, index) =>
    index === 3 ? {} : { task_index: index, goal: "g", status: "done" },
  );
  expect(delegationSummaryFromWire({ task_count: 2, tasks })).toMatchObject({ taskCount: 31 });
  expect(delegationSummaryFromWire({ duration_seconds: -1, task_count: 5 })).toEqual({ taskCount: 5, tasks: [] });
  expect(delegationSummaryFromWire([])).toBeUndefined();
});
