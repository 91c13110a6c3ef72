import { type ChannelSummary, type ChannelSummaryRow, type IMChannel, isHostedChannel } from "./channel.ts";
import {
  availableRegionStatus,
  channelSetupGate,
  channelSetupIsVisible,
  type GateContext,
  gateContextOf,
  selectCapabilityRowForKind,
} from "./gate.ts";
import { channelKindsMatch } from "./kinds.ts";
import {
  deviceKindOf,
  feishuStoredDomainMatches,
  getPlatformConfigOrUnknown,
  isFeishuFamily,
  PLATFORM_CONFIGS,
  type PlatformConfig,
} from "./platforms.ts";

/** The agents of the device, as far as messengers care. */
export type ChannelAgent = { readonly id: string; readonly name: string; readonly isMain: boolean };

/** An agent that is reached on a messenger. */
export type ConnectedChannel = {
  rowKey: string;
  platform: PlatformConfig;
  /** Older devices may tell that there is one, and nothing else about it. */
  channel: IMChannel | undefined;
  status: string;
  isAlert: boolean;
  agentId: string;
  /** Undefined when the agent was deleted. */
  agent: ChannelAgent | undefined;
};

export type AvailableStatus =
  | "available"
  | "region-blocked"
  | "region-unknown"
  /** What is connected was known a while ago. */
  | "bindings-stale"
  | "no-agent"
  | "default-agent-bound";

/** A messenger that can be added, or why it can't. */
export type AvailablePlatform = {
  platform: PlatformConfig;
  item: ChannelSummaryRow | undefined;
  availableStatus: AvailableStatus;
};

/** What the device has told: its summary and, if it can list them, the channels of all its agents. */
export type IMSettingsDirectory = { summary: ChannelSummary; channels: readonly IMChannel[] | null };

export type IMChannelLists = {
  context: GateContext;
  /** Whom new channels are for. */
  owner: ChannelAgent | undefined;
  connected: readonly ConnectedChannel[];
  available: readonly AvailablePlatform[];
  /** Whether the device serves Feishu and Lark side by side. */
  feishuDualRegion: boolean;
};

export const DEVICE_IM_CAPABILITY = "device_im_v1";
export const FEISHU_DUAL_REGION_CAPABILITY = "feishu_dual_region_v1";

/** New channels are for this agent. */
export const defaultIMAgent = <A extends ChannelAgent>(agents: readonly A[]): A | undefined =>
  agents.find(({ isMain }) => isMain) ?? agents[0];

/** An agent has one channel for each messenger, and Feishu and Lark share one. */
export const findAgentPlatformChannel = (
  channels: readonly IMChannel[],
  agentId: string,
  platform: PlatformConfig,
): IMChannel | undefined =>
  channels.find(({ agent_id, kind }) => agent_id === agentId && channelKindsMatch(kind, deviceKindOf(platform)));

/** Whether something is wrong that the owner should know of. What was switched off is meant to be silent. */
const deriveChannelAlert = (status: string, channel: IMChannel | undefined): boolean =>
  (status === "error" || status === "offline") && (channel?.enabled !== false || isHostedChannel(channel));

/** Which of the two a channel belongs to shows only its domain. */
const platformOfChannel = (channel: IMChannel): PlatformConfig =>
  getPlatformConfigOrUnknown(
    channel.kind === "feishu" && feishuStoredDomainMatches(channel, "lark") ? "lark" : channel.kind,
  );

const connectedChannel = (channel: IMChannel, agents: readonly ChannelAgent[]): ConnectedChannel => ({
  rowKey: String(channel.id),
  platform: platformOfChannel(channel),
  channel,
  status: channel.status,
  isAlert: deriveChannelAlert(channel.status, channel),
  agentId: channel.agent_id,
  agent: agents.find(({ id }) => id === channel.agent_id),
});

/** Of two reports about a messenger, the one that came later. */
function newerEntityRow(left: ChannelSummaryRow, right: ChannelSummaryRow): ChannelSummaryRow {
  const [a, b] = [left.channel, right.channel];
  const later = (x = -1, y = -1) => y - x;
  const order = [
    a?.id === b?.id ? later(a?.revision, b?.revision) : Number(right.configured) - Number(left.configured),
    later(a?.updated_at, b?.updated_at),
    a?.id === b?.id ? Number(right.configured) - Number(left.configured) : later(a?.id, b?.id),
    Number(isHostedChannel(b)) - Number(isHostedChannel(a)),
  ];
  return (order.find((difference) => difference !== 0) ?? 0) > 0 ? right : left;
}

type Known = {
  directory: IMSettingsDirectory;
  /** Whose summary it is; also the only agent that an older device tells about. */
  agentId: string;
  agents: readonly ChannelAgent[];
  /** For whom a messenger would be added; for the main agent unless it is said. */
  wantedAgentId?: string | undefined;
  /** False while the last reading has failed. */
  isFresh: boolean;
};

export function imChannelLists({ directory, agentId, agents, wantedAgentId, isFresh }: Known): IMChannelLists {
  const { summary, channels } = directory;
  const context = gateContextOf(summary, channels ? "device" : "legacy-summary");
  const feishuDualRegion = summary.capabilities?.includes(FEISHU_DUAL_REGION_CAPABILITY) ?? false;
  const agentOf = (wanted: string | undefined) => agents.find(({ id }) => id === wanted);
  if (!channels) {
    const lists = summaryLists(summary, agentId, agents, context);
    return { context, feishuDualRegion, owner: agentOf(agentId), ...lists };
  }
  const owner = agentOf(wantedAgentId) ?? defaultIMAgent(agents);
  const available = availableOnDevice(summary, channels, owner, context, isFresh);
  const connected = channels.map((channel) => connectedChannel(channel, agents));
  return { context, feishuDualRegion, owner, connected, available };
}

function availableOnDevice(
  { channels: catalog }: ChannelSummary,
  channels: readonly IMChannel[],
  owner: ChannelAgent | undefined,
  context: GateContext,
  isFresh: boolean,
): AvailablePlatform[] {
  const statusOf = (platform: PlatformConfig, regional: AvailableStatus): AvailableStatus => {
    if (!owner) return "no-agent";
    if (findAgentPlatformChannel(channels, owner.id, platform)) return "default-agent-bound";
    return isFresh ? regional : "bindings-stale";
  };
  return PLATFORM_CONFIGS.flatMap((platform) => {
    const item = selectCapabilityRowForKind(catalog, deviceKindOf(platform));
    const gate = channelSetupGate(platform, item, context);
    if (!channelSetupIsVisible(gate)) return [];
    return [{ platform, item, availableStatus: statusOf(platform, availableRegionStatus(gate)) }];
  });
}

/** What a device says of a messenger. One without a single row is older than the rows. */
export function capabilityOf(
  rows: readonly ChannelSummaryRow[],
  platform: PlatformConfig,
): ChannelSummaryRow | undefined {
  const kind = deviceKindOf(platform);
  const standBy = rows.length === 0 && platform.supported && !platform.requiresExplicitServerSupport;
  return (
    selectCapabilityRowForKind(rows, kind) ??
    (standBy ? { ...NO_ROW, kind, supported: true, status: "configured" } : undefined)
  );
}

function summaryLists(
  { channels: rows }: ChannelSummary,
  agentId: string,
  agents: readonly ChannelAgent[],
  context: GateContext,
): Pick<IMChannelLists, "connected" | "available"> {
  const states = PLATFORM_CONFIGS.map((platform) => {
    const kind = deviceKindOf(platform);
    const item = capabilityOf(rows, platform);
    const entity = rows
      .filter(({ channel, ...row }) => channel?.agent_id === agentId && channelKindsMatch(row.kind, kind))
      .filter(({ channel }) => !isFeishuFamily(platform.id) || (channel && platformOfChannel(channel) === platform))
      .reduce<ChannelSummaryRow | undefined>((best, row) => (best ? newerEntityRow(best, row) : row), undefined);
    return { platform, item, entity: entity ?? (item?.channel ? undefined : item) };
  });
  const isConnected = ({ entity }: (typeof states)[number]) =>
    isHostedChannel(entity?.channel) || (entity?.configured === true && entity.channel?.enabled !== false);
  return {
    connected: states.filter(isConnected).map(({ platform, entity }) => ({
      rowKey: `platform:${platform.id}`,
      platform,
      channel: entity?.channel,
      status: entity?.status ?? "",
      isAlert: deriveChannelAlert(entity?.status ?? "", entity?.channel),
      agentId,
      agent: agents.find(({ id }) => id === agentId),
    })),
    available: states
      .filter((state) => !(state.entity?.configured && !isConnected(state)))
      .flatMap(({ platform, item }) => {
        const gate = channelSetupGate(platform, item, context);
        return channelSetupIsVisible(gate) ? [{ platform, item, availableStatus: availableRegionStatus(gate) }] : [];
      }),
  };
}

const NO_ROW = { configured: false, paired_owner: false, status: "" };
