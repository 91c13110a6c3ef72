import { expect, onTestFinished, test } from "vitest";
import { customConnectionToForm, defaultCustomConnectionForm } from "#src/services/connectors/custom/form.ts";
import { allCustomConnections, listConnectorPublications } from "#src/services/connectors/custom/listing.ts";
import { buildCustomConnectionRequest } from "#src/services/connectors/custom/payload.ts";
import { listAgentConnectorPolicies, listConnectorsPage } from "#src/services/connectors/cloud-api.ts";
import { createLocalServerClient } from "#src/services/local-server/index.ts";
import { cloudAnswersWith } from "#test/support/cloud.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { loadCustomConnections, tellDevicesOfServers } from "../sources.ts";
import { createCustomConnection } from "./creation.ts";
import { changeDeviceMCPConfiguration, preflightCustomConnectionCreation } from "./device.ts";
import { settingsPlace } from "./receipts.ts";

test("a device that comes hears that there is no MCP server, and hears it again when the last one was deleted", async () => {
  const { asked, device } = await connectedPage();
  const heard = () => asked().filter((line) => line.includes("/custom-local/catalog ")).length;
  for (let time = 0; time < 2; time++) await loadCustomConnections();
  expect(heard()).toBe(1);
  await loadCustomConnections({ hasDeleted: true });
  expect(heard()).toBe(2);
  // It was away, and has come back.
  onTestFinished(tellDevicesOfServers());
  const { result } = useConnectionStore.getState();
  const client = createLocalServerClient(device.host, device.sn, device.port);
  useConnectionStore.setState({ result: { ...result!, client } });
  await expect.poll(heard).toBe(3);
});

/** An own MCP server that runs on the device. */
function notesServer(deviceSn: string) {
  const program = {
    ...defaultCustomConnectionForm("custom_mcp"),
    name: "Notes",
    transport: "stdio",
    bridge_config_json: '{ "command": "demo-tools" }',
  };
  const place = settingsPlace("custom_mcp", deviceSn);
  return createCustomConnection({ place, payload: buildCustomConnectionRequest(program) });
}

test("an MCP server can be changed on after the device's answer to a change was lost, but not over somebody else's", async () => {
  const { device } = await connectedPage();
  const server = await notesServer(device.sn);
  const changed = (name: string, from = server) =>
    changeDeviceMCPConfiguration(from, buildCustomConnectionRequest({ ...customConnectionToForm(from), name })).then(
      (stored) => stored.name,
      () => "not saved",
    );
  const lose = () => device.fail("POST /api/v1/connectors/custom-local/save", "lost-answer");
  lose();
  expect(await changed("Notes 2")).toBe("Notes 2");

  const { desktop } = globalThis;
  cloudAnswersWith(() => undefined);
  lose();
  expect(await changed("Notes 3")).toBe("not saved");
  globalThis.desktop = desktop;
  expect(await changed("Notes 4")).toBe("Notes 4");
  expect(await changed("Elsewhere", { ...server })).toBe("not saved");
});

test("a change is saved, though the way to its device changes in the middle", async () => {
  const { device, home } = await connectedPage();
  const server = await notesServer(device.sn);
  device.fail("POST /api/v1/connectors/custom-local/save", { hold: "save" });
  const changed = { ...customConnectionToForm(server), name: "Notes 2" };
  const saved = changeDeviceMCPConfiguration(server, buildCustomConnectionRequest(changed));
  await home.world.holds.held("save");
  const { result } = useConnectionStore.getState();
  const client = createLocalServerClient(device.host, device.sn, device.port);
  useConnectionStore.setState({ result: { ...result!, client } });
  home.world.holds.release("save");
  expect((await saved).name).toBe("Notes 2");
});

test("a cloud that says null has nothing to list, which is no failure", async () => {
  await connectedPage();
  cloudAnswersWith((path, data) =>
    path.startsWith("/agent/v1/api/connectors")
      ? Object.fromEntries(Object.keys(data as object).map((name) => [name, null]))
      : data,
  );
  const { providers } = await listConnectorsPage({ query: "nothing has this name" });
  const own = [await allCustomConnections(), await listConnectorPublications()];
  const decided = (await listAgentConnectorPolicies("main")).filter(({ provider_id: id }) => id !== "obsidian");
  expect([providers.filter(({ id }) => id !== "obsidian"), ...own, decided]).toEqual([[], [], [], []]);
});

test("a device that tells in a number why a connection doesn't work hasn't said that it works", async () => {
  await connectedPage();
  const result = useConnectionStore.getState().result!;
  const form = { ...defaultCustomConnectionForm("custom_api"), name: "Pots", base_url: "https://pots.example" };
  const outcome = (code?: unknown) => {
    const preflightCustomConnector = { value: () => Promise.resolve({ code }) };
    const client = Object.create(result.client, { preflightCustomConnector }) as typeof result.client;
    useConnectionStore.setState({ result: { ...result, client } });
    return preflightCustomConnectionCreation(buildCustomConnectionRequest(form)).then(
      () => "works",
      (error: Error) => error.message,
    );
  };
  const outcomes = [];
  for (const code of [0, "OK", undefined, 502, "invalid_target"]) outcomes.push(await outcome(code));
  expect(outcomes).toEqual(["works", "works", "works", "unreachable", "invalid_target"]);
});
