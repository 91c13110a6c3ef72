import { afterEach, expect, test } from "vitest";
import { useGoalStateStore } from "#src/stores/chat/goal-state.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { runGoalControl } from "./goal-control.ts";

afterEach(() => {
  useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  useGoalStateStore.getState().reset();
});

const goal = { goal_id: "g", state: "running", session_id: "s" };

test.each([
  ["pause", { ...goal, state: "paused" }, true, "paused"],
  ["resume", { ...goal, session_id: "" }, true, "running"],
  ["pause", null, true, "running"],
  ["clear", null, true, undefined],
  ["clear", new Error("busy"), false, "running"],
] as const)("a goal after %s stands as the device answers: %j", async (action, answer, isDone, state) => {
  const goalControl = async () => {
    if (answer instanceof Error) throw answer;
    return answer;
  };
  useConnectionStore.setState({ result: connectionTo("SN1", { goalControl }) });
  useGoalStateStore.getState().applyGoalStatus(goal);
  expect(await runGoalControl("main", "s", action)).toBe(isDone);
  expect(useGoalStateStore.getState().goalBySession.get("s")?.state).toBe(state);
});
