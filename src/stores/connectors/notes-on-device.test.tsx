import { expect, onTestFinished, test, vi } from "vitest";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { showNoticesWith } from "#src/utils/notices.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { isKnownToBeAllowed, letAgentUseConnector, refreshAgentConnectorPolicies } from "./agent-policy.ts";
import { loadConnectorCatalogue } from "./catalogue.ts";

const notes = async () => (await loadConnectorCatalogue())?.data?.find(({ id }) => id === "obsidian");

test("whether a vault is connected and who may read it, the device says, and the right goes there", async () => {
  const { device } = await connectedPage();
  await useWorkspaceStore.getState().fetchAgents();
  expect(await notes()).toMatchObject({ connections: [] });

  const client = getCurrentLocalServerClient() ?? expect.fail();
  const folder = `http://${device.host}:${device.port}/dav/`;
  const use = async (label: string, password: string) => {
    await client.createDavCredential(label, password);
    const authorization = `Basic ${btoa(`sync:${password}`)}`;
    await fetch(folder, { method: "PROPFIND", headers: { authorization, depth: "0" } });
  };
  await use("File manager", "another-one");
  expect(await notes()).toMatchObject({ connections: [] });
  await use("Obsidian: Phone", "a-password");
  expect((await notes())?.connections).toMatchObject([{ status: "active", account_external_id: device.sn }]);

  await refreshAgentConnectorPolicies("main");
  expect(isKnownToBeAllowed("main", "obsidian", undefined)).toBe(false);
  await letAgentUseConnector("main", "obsidian");
  expect((await client.getAgentDataAccess("main")).level).toBe("read");
  expect(isKnownToBeAllowed("main", "obsidian", undefined)).toBe(true);
  // Who may write isn't taken back to reading.
  await client.setAgentDataAccess("main", "write");
  await letAgentUseConnector("main", "obsidian");
  expect((await client.getAgentDataAccess("main")).level).toBe("write");

  const { setAgentDataAccess: set } = client;
  const tell = vi.fn();
  onTestFinished(showNoticesWith({ info: tell, warning: tell, error: tell }));
  client.setAgentDataAccess = async (...wanted) => ({
    ...(await set(...wanted)),
    persisted_but_running_instance_unchanged: true,
  });
  await client.setAgentDataAccess("main", "off");
  await letAgentUseConnector("main", "obsidian");
  expect(tell.mock.calls.map(([text]) => text as unknown)).toEqual(["This takes effect when the agent next restarts."]);
});
