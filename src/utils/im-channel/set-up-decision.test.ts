import { expect, test } from "vitest";
import { channelSummary, imChannel } from "./channel.ts";
import { getPlatformConfigOrUnknown } from "./platforms.ts";
import { decideSetup, type SetupDecision } from "./set-up-decision.ts";
import { DEVICE_IM_CAPABILITY, imChannelLists } from "./states.ts";

const main = { id: "main", name: "Tolv", isMain: true };
const open = { write_allowed: true, backend_supported: true };
const lark = { id: 1, kind: "feishu", domain: "lark", agent_id: "main" };

type Told = {
  /** What the device says about the messenger. */
  row?: object;
  region?: string;
  channels?: object[] | null;
  agents?: (typeof main)[];
};

function decided(kind: string, { row = open, region = "intl", channels = [], agents = [main] }: Told): SetupDecision {
  const platform = getPlatformConfigOrUnknown(kind);
  const summary = channelSummary({
    region,
    capabilities: [DEVICE_IM_CAPABILITY],
    channels: [{ kind: platform.apiKind ?? kind, ...row }],
  });
  if (!summary) throw new Error("no summary");
  const own = channels && channels.map((channel) => imChannel(channel) ?? expect.fail());
  const directory = { summary, channels: own };
  return decideSetup(imChannelLists({ directory, agentId: "main", agents, isFresh: true }), platform, false);
}

test.each<[kind: string, told: Told, expected: object]>([
  ["slack", {}, { kind: "begin", agent: main }],
  ["wechat", {}, { kind: "confirm" }],
  ["lark", { channels: [lark] }, { kind: "open", row: { rowKey: "1" } }],
  ["feishu", { channels: [lark] }, { kind: "other-domain", row: { rowKey: "1" } }],
  // Records from before there were two of them belong to Feishu.
  ["feishu", { channels: [{ ...lark, domain: " " }] }, { kind: "open" }],
  ["lark", { channels: [{ ...lark, domain: undefined }] }, { kind: "other-domain" }],
  ["slack", { channels: [{ id: 2, kind: "slack", agent_id: "keeper" }] }, { kind: "begin" }],
  ["slack", { agents: [] }, { kind: "refused", reason: expect.stringContaining("no agent") }],
  ["slack", { row: { write_allowed: false, write_reason: "region_blocked" } }, { reason: /isn’t offered where/ }],
  ["slack", { row: { backend_supported: false } }, { reason: /can’t use Slack/ }],
  ["slack", { row: { backend_supported: true }, region: "mars" }, { reason: /doesn’t know where it is/ }],
  ["slack", { row: { supported: true } }, { reason: /can’t use Slack/ }],
  ["slack", { row: { supported: true }, channels: null }, { kind: "begin" }],
])("adding %s to %o", (kind, told, expected) => {
  const decision = decided(kind, told);
  const { reason } = expected as { reason?: unknown };
  if (reason instanceof RegExp)
    expect(decision).toMatchObject({ kind: "refused", reason: expect.stringMatching(reason) });
  else expect(decision).toMatchObject(expected);
});

test.each([
  [undefined, ["slack"]],
  [true, ["slack"]],
  [false, []],
])("an older device's messenger is connected unless it is said to be off: %s", (enabled, connected) => {
  const channel = { id: 1, kind: "slack", agent_id: "main", status: "offline", enabled };
  const summary = channelSummary({ channels: [{ kind: "slack", configured: true, status: "offline", channel }] });
  const directory = { summary: summary ?? expect.fail(), channels: null };
  const lists = imChannelLists({ directory, agentId: "main", agents: [main], isFresh: true });
  expect(lists.connected.map(({ platform }) => platform.id)).toEqual(connected);
  expect(lists.connected.every(({ isAlert }) => isAlert)).toBe(true);
});
