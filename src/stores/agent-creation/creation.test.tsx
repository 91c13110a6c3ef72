import { expect, onTestFinished, test } from "vitest";
import { AgentCreationOutcomeUnknownError } from "#src/services/local-server/index.ts";
import { getCurrentLocalServerClient, useConnectionStore } from "#src/stores/connection/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { corrected } from "#src/stores/workspace/list-corrections.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { until } from "#test/support/until.ts";
import { AgentCreationBusyError, lookAfterCreations, makeAgent } from "./index.ts";
import { setPendingAgentCreation } from "./markers.ts";

const CREATE = "POST /api/v1/agent/agents";
const gardener = { name: "Gardener", description: "Knows the beds" };

async function device() {
  const page = await connectedPage();
  onTestFinished(() => useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true));
  const client = getCurrentLocalServerClient()!;
  const made = async () => (await client.getAgents()).filter(({ name }) => name === gardener.name).length;
  const markers = () => storage.keys().filter((key) => key.startsWith(STORAGE_KEYS.agentCreations)).length;
  return { ...page, client, made, markers };
}

test("an agent is made once, though its answer gets lost", async () => {
  const { device: house, client, made, markers } = await device();
  house.fail(CREATE, "lost-answer");
  const { id } = await makeAgent(client, gardener);
  expect([await made(), markers(), useWorkspaceStore.getState().agents.at(-1)?.id]).toEqual([1, 0, id]);
});

test("while the device is at one, nobody begins another, and a killed window leaves nothing in the way", async () => {
  const { home, device: house, client, made, markers } = await device();
  house.agentHomes.creationTakes = 60_000;
  const first = makeAgent(client, gardener);
  await until(() => house.agentHomes.creations.size);
  await expect(makeAgent(client, { name: "Second", description: "" })).rejects.toMatchObject({
    name: AgentCreationBusyError.name,
    agentName: "Gardener",
  });
  expect(await lookAfterCreations(client)).toEqual({ state: "busy", name: "Gardener" });
  await home.world.putForward(60_000);
  const { id } = await first;
  expect([await made(), markers()]).toEqual([1, 0]);

  // Another page of the same account was killed between order and answer.
  const [operationId = ""] = house.agentHomes.creations.keys();
  const left = { ...gardener, deviceSn: house.sn, ownerSub: tokenStorage.getUserSub() ?? "" };
  await setPendingAgentCreation({ ...left, operationId });
  // Who has pressed the button meanwhile doesn't hear what a look finds, and still gets the agent that there is.
  await lookAfterCreations(client, () => true);
  expect([(await makeAgent(client, gardener)).id, await made(), markers()]).toEqual([id, 1, 0]);
  await setPendingAgentCreation({ ...left, operationId });
  expect(await lookAfterCreations(client)).toEqual({ state: "made", agentId: id, ...gardener });
  await setPendingAgentCreation({ ...left, operationId: "never arrived" });
  expect(await lookAfterCreations(client)).toEqual({ state: "lost", ...gardener });
  expect(markers()).toBe(0);
});

test("whether an agent was made isn't guessed, and the next try finds it", async () => {
  const { device: house, client, made } = await device();
  for (const lost of ["lost-answer", "gave-up"] as const) house.fail(CREATE, lost);
  house.fail("GET /api/v1/agent/create-operations/:id", { status: 500 });
  await expect(makeAgent(client, gardener)).rejects.toThrow(AgentCreationOutcomeUnknownError);
  await makeAgent(client, gardener);
  expect(await made()).toBe(1);
  // The order itself can tell at once.
  for (const lost of ["lost-answer", "gave-up"] as const) house.fail(CREATE, lost);
  await makeAgent(client, { ...gardener, name: "Keeper" });
});

test("an agent that one device makes doesn't stand among those of the next one", async () => {
  const { home, device: house, client } = await device();
  house.fail(CREATE, { hold: "made" });
  const making = makeAgent(client, gardener);
  await home.world.holds.held("made");
  useConnectionStore.setState({ result: connectionTo("MVT2", { deviceSn: "MVT2", getAgents: async () => [] }) });
  home.world.holds.release("made");
  await making;
  expect(corrected([])).toEqual([]);
});
