import { expect, test } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import { parseChatConnectorOverrides, parseChatConnectorReadiness } from "./connector-overrides.ts";
import { normalizeConversationConnectorPreferences } from "./connector-preferences.ts";

const target = (fields = {}) => ({ target_kind: "app", target_id: "mail", enabled: true, ...fields });
const tools = (count: number, prefix = "t") => Array.from({ length: count }, (_, at) => `${prefix}${at}`);

test("a conversation's connectors have one form, however they come", () => {
  const targets = [
    target({ target_kind: "custom_mcp", target_id: "b", connection_id: "", requested_tools: ["z", "B", "a"] }),
    target({ connection_id: "c1", other: 1 }),
  ];
  expect(JSON.stringify(normalizeConversationConnectorPreferences({ targets, mode: "selected" }))).toBe(
    '{"mode":"selected","targets":[{"target_kind":"app","target_id":"mail","enabled":true,"connection_id":"c1"},' +
      '{"target_kind":"custom_mcp","target_id":"b","enabled":true,"requested_tools":["B","a","z"]}]}',
  );
});

test.each([
  ["another mode", { mode: "all", targets: [] }],
  ["targets although all is off", { mode: "off", targets: [target()] }],
  ["a target twice", { mode: "selected", targets: [target(), target({ enabled: false })] }],
  ["too many targets", { mode: "selected", targets: tools(65).map((target_id) => target({ target_id })) }],
  ["a tool twice", { mode: "selected", targets: [target({ requested_tools: ["a", "a"] })] }],
  [
    "too many tools in all",
    {
      mode: "selected",
      targets: [target({ requested_tools: tools(200) }), target({ target_id: "b", requested_tools: tools(57) })],
    },
  ],
  ["too many bytes", { mode: "selected", targets: [target({ requested_tools: tools(200, "ü".repeat(100)) })] }],
])("%s makes the connectors of a conversation invalid", (_, preferences) => {
  expect(() => normalizeConversationConnectorPreferences(preferences)).toThrow(
    "conversation_settings_preferences_invalid",
  );
});

test("switches are read all or none", () => {
  const camera = {
    provider: "camera",
    target_kind: "hardware_camera",
    target_id: " c1 ",
    enabled: false,
    access_level: "read",
  };
  const rows = [{ provider: " mail ", target_id: "mail", enabled: true, target_kind: "app" }, camera];
  expect(parseChatConnectorOverrides({ overrides: rows })).toEqual([
    { provider: "mail", enabled: true },
    { ...camera, target_id: "c1" },
  ]);
  for (const [bad, message] of [
    [5, "row"],
    [{ ...camera, provider: " " }, "identity"],
    [{ ...camera, enabled: 1 }, "identity"],
    [{ ...camera, target_kind: "toaster" }, "target kind"],
    [{ ...camera, target_id: undefined }, "target id"],
    [{ ...camera, access_level: "all" }, "access level"],
    [{ provider: "mail", target_id: "post", enabled: true }, "Conflicting chat connector override app identity"],
  ] as const)
    expect(() => parseChatConnectorOverrides({ overrides: [camera, bad] })).toThrow(message);
  expect(() => parseChatConnectorOverrides({})).toThrow("response");

  const ready = { ready: true, stage: "tools_list", provider: "mail", tool_count: 2 };
  expect(parseChatConnectorReadiness(ready)).toEqual(ready);
  expect(() => parseChatConnectorReadiness({ ...ready, reason: "odd" })).toThrow("Invalid chat connector readiness");
});

const CAPABILITIES = "GET /api/v1/connectors/chat-capabilities";

test("callers who ask for the connectors' abilities at once share one answer", async () => {
  const { client, device, asked } = await clientForTest();
  device.fail(CAPABILITIES, { status: 500 });
  await expect(client.getChatConnectorCapabilities()).rejects.toMatchObject({ httpStatus: 500 });
  await Promise.all([client.getChatConnectorCapabilities(), client.getChatConnectorCapabilitySnapshot()]);
  await client.getChatConnectorCapabilities();
  expect(asked()).toEqual([CAPABILITIES, CAPABILITIES]);
  device.fail(CAPABILITIES, { status: 404 });
  expect(await client.getChatConnectorCapabilitySnapshot({ agentId: "a" })).toBeUndefined();
});

test.each([
  [
    ["chat.connector_hardware_settings.v2", "chat.connector_hardware_settings.v1"],
    "/api/v1/connectors/chat/agents/a/sessions/s/hardware-settings",
  ],
  [["chat.connector_hardware_settings.v1"], "/api/v1/chat/agents/a/sessions/s/connectors/hardware-settings"],
  [[], "/api/v1/chat/agents/a/sessions/s/connectors/overrides"],
])("switches are written where a device with %o has them", async (capabilities, path) => {
  const { client, answer } = await clientForTest();
  answer(CAPABILITIES, { capabilities });
  const overrides = [{ provider: "mail", enabled: false }];
  answer(`PATCH ${path}`, { overrides });
  expect(await client.patchChatSessionConnectorOverrides("a", "s", overrides)).toEqual(overrides);
});

test("while a device can't say where its switches are, they are read from the oldest place and never written", async () => {
  const { client, device } = await clientForTest();
  const busy = { status: 429, json: { code: 429 } };
  device.fail(CAPABILITIES, busy);
  expect(await client.getChatSessionConnectorOverrides("a", "s")).toEqual([]);
  device.fail(CAPABILITIES, busy);
  await expect(client.patchChatSessionConnectorOverrides("a", "s", [])).rejects.toMatchObject({ code: 429 });
});
