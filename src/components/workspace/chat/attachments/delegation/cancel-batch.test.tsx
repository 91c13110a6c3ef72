import { expect, onTestFinished, test } from "vitest";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useDelegationStateStore } from "#src/stores/chat/delegation-state.ts";
import { showNoticesWith } from "#src/utils/notices.ts";
import { cancelBatch } from "./cancel-batch.ts";

const SESSION = "morvane:u1:main:a";
const away = () => Promise.reject(new Error("The device can't be reached"));
const unlisted = { listAgentDelegations: () => Promise.resolve([]) };
const interrupted = () => Promise.resolve({ interrupted: true });

test.each<[string, object, { status: string; told: number }]>([
  ["the device can't be asked", { listAgentDelegations: away }, { status: "running", told: 1 }],
  ["a helper can't be reached", { ...unlisted, interruptSubagent: away }, { status: "running", told: 1 }],
  ["all have stopped", { ...unlisted, interruptSubagent: interrupted }, { status: "interrupted", told: 0 }],
])("helpers that go on aren't taken for stopped: %s", async (_, client, expected) => {
  let told = 0;
  const count = () => told++;
  onTestFinished(showNoticesWith({ info: count, warning: count, error: count }));
  onTestFinished(() => useDelegationStateStore.getState().reset());
  const { applyStatusEvent } = useDelegationStateStore.getState();
  const task = { task_index: 0, task_count: 1, goal: "Look it up", status: "running", subagent_id: "s1" };
  applyStatusEvent({ session_id: SESSION, turn_id: "t1", ...task });
  const batch = () => useDelegationStateStore.getState().delegationsBySession.get(SESSION)!;
  await cancelBatch({
    client: client as LocalServerClient,
    agentId: "main",
    sessionId: SESSION,
    projection: batch(),
  });
  expect({ status: batch().tasks.get(0)?.status, told }).toEqual(expected);
});
