import { expect, test } from "vitest";
import { customConnectionToForm, defaultCustomConnectionForm } from "#src/services/connectors/custom/form.ts";
import { buildCustomConnectionRequest } from "#src/services/connectors/custom/payload.ts";
import { cloudAnswersWith } from "#test/support/cloud.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { loadCustomConnections } from "../sources.ts";
import { createCustomConnection } from "./creation.ts";
import { changeDeviceMCPConfiguration } from "./device.ts";
import { settingsPlace } from "./receipts.ts";

test("after the last MCP server was deleted the device hears that there is none", async () => {
  const { asked } = await connectedPage();
  const heard = () => asked().filter((line) => line.includes("/custom-local/catalog ")).length;
  await loadCustomConnections();
  expect(heard()).toBe(0);
  await loadCustomConnections({ hasDeleted: true });
  expect(heard()).toBe(1);
});

test("an MCP server can be changed on after the device's answer to a change was lost, but not over somebody else's", async () => {
  const { device } = await connectedPage();
  const program = {
    ...defaultCustomConnectionForm("custom_mcp"),
    name: "Notes",
    transport: "stdio",
    bridge_config_json: '{ "command": "demo-tools" }',
  };
  const place = settingsPlace("custom_mcp", device.sn);
  const server = await createCustomConnection({ place, payload: buildCustomConnectionRequest(program) });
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
