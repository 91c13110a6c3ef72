import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { useGoalStateStore } from "#src/stores/chat/goal-state.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { GoalBanner } from "../turn-panels/goal-banner.tsx";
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

test("a goal that waits is still there after a restart, until it is stopped", () => {
  tokenStorage.setTokens(`e30.${btoa(JSON.stringify({ sub: "u1" }))}.`, "rt", "", 60, { resetUserMetadata: true });
  onTestFinished(() => {
    cleanup();
    localStorage.clear();
  });
  const goals = useGoalStateStore.getState;
  const shownAfterRestart = () => {
    cleanup();
    goals().reset();
    render(
      <KitProvider>
        <GoalBanner agentId="main" conversationId="s" />
      </KitProvider>,
    );
    return screen.queryByTestId("goal-banner")?.textContent ?? "";
  };
  const paused = { ...goal, state: "paused", goal_text: "A whole book" };
  goals().applyGoalStatus(paused);
  expect(shownAfterRestart()).toContain("A whole book");
  // What runs is told of by the device.
  goals().applyGoalStatus(goal);
  expect(shownAfterRestart()).toBe("");
  goals().applyGoalStatus(paused);
  goals().clearSession("s");
  expect(shownAfterRestart()).toBe("");
});
