import { expect, test } from "vitest";
import type { ConnectorAccountUsageView } from "../account-usage.ts";
import type { CustomConnection } from "../custom/records.ts";
import type { ConnectorAccount, ConnectorProvider } from "../records.ts";
import { buildChatConnectorAccountRows, withLegacyChatConnectorAccount } from "./chat-rows.ts";
import { connectorInChat, connectorsOfChat, rowsOfAgent } from "./agent-rows.ts";
import { inTheWayOf } from "./in-the-way.ts";
import { type AgentConnectorPolicy, appPolicyRow, buildAgentConnectorPolicyRows } from "./rows.ts";
import {
  boundedToolNames,
  connectorPolicySnapshotFromRow,
  suffixlessConnectorName,
  utf8ByteLength,
} from "./snapshots.ts";

const account = (id: string, status = "active") =>
  ({ id, status, account_alias: id, scopes: [] }) as unknown as ConnectorAccount;
const mail = (connections: ConnectorAccount[], more: Partial<ConnectorProvider> = {}) =>
  ({
    id: "mail",
    name: "Mail",
    category: "",
    status: "active",
    sort_order: 0,
    capabilities: ["read", "send"],
    connections,
    default_policy_enabled: true,
    ...more,
  }) as ConnectorProvider;
const policy = (more: Partial<AgentConnectorPolicy>) =>
  ({ agent_id: "a", provider_id: "mail", enabled: true, disabled_tools: [], ...more }) as AgentConnectorPolicy;

test.each<[what: string, connections: ConnectorAccount[], stored: AgentConnectorPolicy | undefined, row: object]>([
  ["one account", [account("a")], undefined, { enabled: true, selectedConnection: { id: "a" } }],
  [
    "two accounts",
    [account("z", "revoked"), account("a"), account("b")],
    undefined,
    { enabled: false, active: false, connection: { id: "a" } },
  ],
  [
    "one of two",
    [account("a"), account("b")],
    policy({ connection_id: "b" }),
    { enabled: true, selectedConnection: { id: "b" } },
  ],
  [
    "one that is signed out",
    [account("a"), account("b", "expired")],
    policy({ connection_id: "b" }),
    { enabled: false, status: "expired" },
  ],
  ["one that is gone", [account("a")], policy({ connection_id: "x" }), { enabled: false, status: "not_connected" }],
])("an agent with %s", (_, connections, stored, row) =>
  expect(appPolicyRow(mail(connections), stored)).toMatchObject(row),
);

test("all connectors stand in one order: usable ones, those that need the user, Latin names, others", () => {
  const named = (id: string, name: string, status?: string) => mail(status ? [account(id, status)] : [], { id, name });
  const custom = {
    id: "1",
    kind: "custom_api",
    name: "garden API",
    status: "active",
    tool_defs: [],
  } as unknown as CustomConnection;
  const gone = { ...custom, id: "2", status: "revoked" };
  const providers = [
    named("f", "飞书"),
    named("b", "beta"),
    named("a", "Alpha"),
    named("x", "X", "expired"),
    named("m", "M", "active"),
  ];
  const rows = buildAgentConnectorPolicyRows(providers, [custom, gone], new Map());
  expect(rows.map(({ id }) => id)).toEqual(["custom_api:1", "m", "x", "a", "b", "f"]);
  expect(rows[0]?.description).toBe("GET");
});

test("a chat gets the accounts that the device may use", () => {
  const usage = (enabled: boolean): ConnectorAccountUsageView => ({
    status: "ready",
    accounts: { a: { connection_id: "a", provider_id: "mail", enabled, usable: enabled, revision: 0 } },
  });
  const rowWith = (view?: ConnectorAccountUsageView, more = {}) =>
    buildChatConnectorAccountRows([mail([account("a"), account("b")], more)], [], new Map(), [], view)[0]!;
  expect(rowWith(usage(true))).toMatchObject({ enabled: true, selectedConnection: { id: "a" }, authorized: true });
  expect(rowWith(usage(false))).toMatchObject({ enabled: false, authorized: true, status: "active" });
  expect(rowWith(usage(true), { unified_state: "external_blocked" }).enabled).toBe(false);
  // Without switches on the device nobody decides between two accounts.
  expect(withLegacyChatConnectorAccount(rowWith(), undefined).enabled).toBe(false);
  expect(withLegacyChatConnectorAccount(rowWith(), "b")).toMatchObject({
    enabled: true,
    selectedConnection: { id: "b" },
  });
});

const usageOf = (...off: string[]): ConnectorAccountUsageView => ({
  status: "ready",
  accounts: Object.fromEntries(
    ["a", "b"].map((id) => {
      const enabled = !off.includes(id);
      return [id, { connection_id: id, provider_id: "mail", enabled, usable: enabled, revision: 0 }];
    }),
  ),
});

test("of all switches the first that is off is named, in the agent's settings as in its chats", () => {
  const providerWith = (status: string) => [mail([account("a", status), account("b", status)])];
  const on = { status: "active", policy: policy({}), usage: usageOf(), isOnInChat: true };
  const named = ({ status, policy: stored, usage, isOnInChat }: typeof on, tool?: string) => {
    const sources = {
      providers: providerWith(status),
      customConnections: [],
      publications: [],
      policies: [stored],
      policy: { data: [] },
    };
    const choice = [{ provider: "mail", enabled: isOnInChat }];
    const [ofAgent] = rowsOfAgent(sources, usage);
    const inMenu = connectorsOfChat(sources, usage, choice).inTheWay.get("mail");
    const onCard = connectorInChat(sources, usage, { service: "mail", tool, choice })?.inTheWay;
    return [ofAgent?.inTheWay, inMenu, onCard].map((one) => one?.at);
  };
  expect(named(on)).toEqual([undefined, undefined, undefined]);
  // Each of them is switched off in addition to those before it, from the last to the first.
  let now = { ...on, isOnInChat: false };
  expect(named(now)).toEqual([undefined, "chat", "chat"]);
  now = { ...now, policy: policy({ disabled_tools: ["send"] }) };
  expect(named(now, "send")).toEqual([undefined, "chat", "tool"]);
  now = { ...now, policy: policy({ enabled: false }) };
  expect(named(now)).toEqual(["agent", "agent", "agent"]);
  now = { ...now, usage: usageOf("a", "b") };
  expect(named(now)).toEqual(["device", "device", "device"]);
  expect(named({ ...now, status: "expired" })).toEqual(["signIn", "signIn", "signIn"]);
});

test.each<
  [what: string, given: string | undefined, usage: ConnectorAccountUsageView | undefined, way: object | undefined]
>([
  ["one of two is off", undefined, usageOf("a"), undefined],
  ["its own is off", "a", usageOf("a"), { at: "device", accounts: [{ id: "a" }] }],
  ["its own is gone", "x", usageOf(), { at: "account", accounts: [{ id: "a" }, { id: "b" }] }],
  ["an older device has no switches", undefined, { status: "legacy", accounts: {} }, { at: "account" }],
  ["an older device, and it was given one", "b", { status: "legacy", accounts: {} }, undefined],
  ["the device hasn't answered yet", undefined, undefined, undefined],
  ["the device can't say", undefined, { status: "error", accounts: {} }, { at: "unknown" }],
])("an agent with two accounts: %s", (_, connection_id, usage, way) => {
  const row = appPolicyRow(mail([account("a"), account("b")]), policy({ ...(connection_id && { connection_id }) }));
  if (way) expect(inTheWayOf(row, { usage })).toMatchObject(way);
  else expect(inTheWayOf(row, { usage })).toBeUndefined();
});

test("tools that are off are never offered, however many there are", () => {
  const tools = Array.from({ length: 400 }, (_, at) => `tool_${at}`);
  const off = tools.slice(0, 300);
  const snapshot = connectorPolicySnapshotFromRow(
    appPolicyRow(mail([account("a")], { capabilities: tools, default_policy_disabled_tools: off }), undefined),
  );
  expect(snapshot.tool_names).toEqual(tools.slice(300, 364));
  expect(snapshot).toMatchObject({ disabled_tools: off.slice(0, 64), disabled_tools_truncated: true });
  expect(snapshot.connection_id).toBeUndefined();
});

test("names keep their bounds", () => {
  const long = Array.from({ length: 65 }, () => "x".repeat(64));
  expect([boundedToolNames(long).length, boundedToolNames(["x".repeat(4097), "a"])]).toEqual([64, []]);
  expect(["é", "😀", "\ud83d", "a"].map(utf8ByteLength)).toEqual([2, 4, 3, 1]);
  expect(suffixlessConnectorName("Garden MCP", "custom_mcp")).toBe("Garden");
  expect(suffixlessConnectorName("Garden MCP", "app")).toBeUndefined();
  expect(suffixlessConnectorName("connector", "app")).toBeUndefined();
});
