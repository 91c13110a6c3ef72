import { expect, test } from "vitest";
import { connectedPage } from "#test/support/connected-page.ts";
import { messagingStatus } from "#src/utils/im-channel/presentation.ts";
import { useWorkspaceStore } from "../workspace/index.ts";
import { currentIMLists, loadIMChannels } from "./channels.ts";

test("agents that the device doesn’t list for a moment aren’t told as gone", async () => {
  const { device } = await connectedPage();
  device.fail("GET /api/v1/agent/agents", { status: 500, json: { code: 500 } });
  expect(await useWorkspaceStore.getState().fetchAgents()).toBe(false);
  await loadIMChannels();
  const gone = () =>
    currentIMLists()?.connected.filter((row) => /deleted/.test(messagingStatus(row).reason ?? "")).length;
  const before = gone();
  await useWorkspaceStore.getState().fetchAgents();
  expect([before, gone()]).toEqual([0, 1]);
});
