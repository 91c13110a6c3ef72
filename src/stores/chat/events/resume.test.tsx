import { expect, onTestFinished, test } from "vitest";
import { until } from "#test/support/until.ts";
import "../all-flows.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";
import { useTurnStateStore } from "../turn-state.ts";
import { applyResumeAnswer } from "./resume.ts";

test("an answer that nothing runs ends a turn only if it is younger than the turn", async () => {
  const session_id = "morvane:u1:main:a";
  onTestFinished(() => useChatStore.getState().scrub());
  const answer = (ts?: number) =>
    applyResumeAnswer(
      {
        type: "turn.resume.ack",
        ...(ts && { ts }),
        data: { ready: true, in_flight: false, session_id, agent_id: "main" },
      },
      { sessionId: session_id, by: "server" },
    );
  const runs = () => useChatStore.getState().turnIdBySession.has(session_id);
  useChatStore.setState({ turnIdBySession: new Map([[session_id, "t1"]]) });
  useTurnStateStore.getState().applyTurnStart({ session_id, turn_id: "t1", agent_id: "main", started_at: 20 });

  answer(19);
  await Promise.resolve();
  expect(runs()).toBe(true);
  // Its first words come right behind an answer without a time.
  answer();
  chatFlows.markTurnActivity("t1");
  await new Promise((resolve) => void setImmediate(resolve));
  expect(runs()).toBe(true);
  answer(30);
  await until(() => !runs());
});
