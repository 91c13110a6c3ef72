import { expect, test } from "vitest";
import { switchCamera } from "#src/services/hardware/switches.ts";
import { chooseConnectors } from "#src/stores/chat/connectors/choice.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { getCurrentLocalServerClient, useConnectionStore } from "#src/stores/connection/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { eachCut } from "#test/support/each-cut.ts";
import { A, B, openChat } from "#test/support/open-chat.ts";
import { discoverCurrentDeviceHardware, grantHardwareToOriginSession } from "./grants.ts";
import { letThingBeUsed, switchThingInChat, thingsInChat } from "./in-chat.ts";

const on = async (conversationId: string) => {
  const client = getCurrentLocalServerClient()!;
  const switches = await client.getChatSessionConnectorOverrides("main", conversationId);
  return switches.filter(({ enabled }) => enabled).map(({ provider }) => provider);
};
const grant = (id: string) => grantHardwareToOriginSession("main", A, { kind: "camera", id });

test("of grants and switches at once none undoes another", async () => {
  await openChat({ device: { switchesOnly: true } });
  await chooseConnectors("main", A, [{ provider: "mail", enabled: true }]);
  await Promise.all([
    grant("garden"),
    chooseConnectors("main", A, [{ provider: "mail", enabled: false }]),
    grant("door"),
  ]);
  expect((await on(A)).toSorted()).toEqual(["hardware_camera:door", "hardware_camera:garden"]);
  expect(await on(B)).toEqual([]);
});

test("whatever request of a grant is lost, it stands if it is said to", async () => {
  const begin = async () => {
    const { world } = await openChat();
    return {
      world,
      play: () => grant("garden"),
      wrong: async (failure: unknown) => {
        const found = await on(A);
        return found.length > 1 || (!failure && !found.length) ? `${found.length} grants` : undefined;
      },
    };
  };
  expect(await eachCut(begin)).toEqual([]);
});

test("what a chat was given at home can be seen there and taken back, and an agent's shut kind stays shut", async () => {
  const { device } = await openChat();
  const client = getCurrentLocalServerClient()!;
  const things = () => thingsInChat(client, "main", A);
  const camera = async () => (await things()).find(({ kind }) => kind === "camera") ?? expect.fail();
  expect(await camera()).toMatchObject({ inTheWay: "agent", isGiven: false });
  await grantHardwareToOriginSession("main", A, { kind: "camera", id: (await camera()).grant.target_id });
  await client.setHardwareCameraAgentAccess("main", "read");
  expect(await camera()).toMatchObject({ inTheWay: undefined, isGiven: true });
  await switchCamera(client, (await camera()).grant.target_id, false);
  expect(await camera()).toMatchObject({ inTheWay: "thing", isGiven: true });
  await letThingBeUsed(client, "main", await camera());
  await switchThingInChat(client, "main", A, await camera(), false);
  expect(await camera()).toMatchObject({ inTheWay: "chat", isGiven: false });
  expect(await on(A)).toEqual([]);

  const source = { source_id: "a".repeat(64), display_name: "Robin", directory_name: "a".repeat(64) };
  device.things.healthSources.push(source);
  const health = (await things()).find(({ kind }) => kind === "health") ?? expect.fail();
  expect(health).toMatchObject({ name: "Robin", isGiven: false });
  await switchThingInChat(client, "main", A, health, true);
  expect(await on(A)).toEqual([`hardware_apple_health:${source.source_id}`]);
});

const changes = {
  agent: () => useWorkspaceStore.setState({ currentAgentId: "other" }),
  chat: () => useChatStore.getState().setActiveConversation(B),
  device: () =>
    useConnectionStore.setState(({ result }) => ({ result: result && { ...result, client: { ...result.client } } })),
};
const steps = ["GET /api/v1/hardware-connectors/catalog", "GET overrides"] as const;

test.each(steps.flatMap((step) => Object.keys(changes).map((what) => [what, step] as const)))(
  "another %s at the step %s: nothing is given",
  async (what, step) => {
    const { device, world } = await openChat();
    const client = getCurrentLocalServerClient()!;
    const path = `GET /api/v1/chat/agents/main/sessions/${encodeURIComponent(A)}/connectors/overrides`;
    device.fail(step === "GET overrides" ? path : step, { hold: "here" });
    const granted = grant("garden");
    const failed = expect(granted).rejects.toThrow("HARDWARE_CONNECTOR_SCOPE_CHANGED");
    await world.holds.held("here");
    changes[what as keyof typeof changes]();
    world.holds.release("here");
    await failed;
    const switches = await Promise.all([A, B].map((id) => client.getChatSessionConnectorOverrides("main", id)));
    expect(switches).toEqual([[], []]);
  },
);

test("a camera's address is taken only from the home's own network", async () => {
  const { device } = await openChat();
  const found = (setup: object) => ({ candidate_id: "c", type: "camera", name: "C", capabilities: [], setup });
  const read = async (setup: object) => {
    const data = { candidates: [found(setup)] };
    device.fail("POST /api/v1/hardware-connectors/discover", { status: 200, json: { code: 200, msg: "", data } });
    return (await discoverCurrentDeviceHardware(["camera"]))[0]?.setup;
  };
  expect(await read({ host: "192.168.001.010", port: 554 })).toEqual({ host: "192.168.1.10", port: 554 });
  expect(await read({ host: "8.8.8.8", port: 554 })).toBeUndefined();
  expect(await read({ host: "10.0.0.5", port: 0 })).toBeUndefined();
});
