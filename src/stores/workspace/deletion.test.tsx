import { expect, onTestFinished, test, vi } from "vitest";
import { connectedPage } from "#test/support/connected-page.ts";
import { deleteAgent } from "./deletion.ts";
import { useWorkspaceStore } from "./index.ts";

const DELETE = "DELETE /api/v1/agent/agents/scout";

test.each([
  ["is gone", undefined, ["main", "keeper"], "main"],
  ["whose answer gets lost is gone", "lost-answer" as const, ["main", "keeper"], "main"],
  ["that never heard of it comes back", "reset" as const, ["main", "scout", "keeper"], "failed"],
  [
    "at work comes back at its place",
    { status: 409, json: { code: 90_007, msg: "busy" } },
    ["main", "scout", "keeper"],
    90_007,
  ],
])("an agent %s", async (_, fault, left, outcome) => {
  vi.spyOn(console, "warn").mockReturnValue();
  const { device } = await connectedPage();
  const store = useWorkspaceStore.getState;
  onTestFinished(() => {
    vi.restoreAllMocks();
    useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true);
  });
  device.schedules.create("scout", { name: "Flights", prompt: "Look for flights", schedule: "0 8 * * 1" });
  await store().fetchAgents();
  store().switchAgent("scout");
  if (fault) device.fail(DELETE, fault);
  const deletion = deleteAgent("scout").catch((error: { code?: number }) => error.code ?? "failed");
  expect(store().agents.map(({ id }) => id)).toEqual(["main", "keeper"]);
  expect([await deletion, store().agents.map(({ id }) => id), store().currentAgentId]).toEqual([outcome, left, "main"]);
  expect(device.schedules.jobs.some(({ agent_id }) => agent_id === "scout")).toBe(left.includes("scout"));
});
