import { factsOf, type Region } from "#shared/regions.ts";
import { compareNames } from "../name-order.ts";
import { feishuStoredDomainMatches, isFeishuFamily, type PlatformConfig } from "./platforms.ts";
import type { AvailablePlatform, ConnectedChannel } from "./states.ts";

/** The agents that one messenger reaches; Feishu and Lark stand together. */
export type IMChannelPlatformGroup = {
  key: string;
  platform: PlatformConfig;
  /** The ids of the messengers in it. */
  bound: ReadonlySet<string>;
  rows: readonly ConnectedChannel[];
};

const keyOf = ({ id }: PlatformConfig) => (isFeishuFamily(id) ? "feishu" : id);

/** The same order at each reading, whatever order the device tells them in. */
function inOrder(a: ConnectedChannel, b: ConnectedChannel): number {
  const isMain = ({ agent }: ConnectedChannel) => Number(agent?.isMain ?? false);
  return (
    Number(!a.agent) - Number(!b.agent) ||
    isMain(b) - isMain(a) ||
    compareNames(a.agent?.name ?? "", b.agent?.name ?? "") ||
    a.rowKey.localeCompare(b.rowKey, undefined, { numeric: true })
  );
}

export function groupChannelsByPlatform(states: readonly ConnectedChannel[], region: Region): IMChannelPlatformGroup[] {
  const groups = Map.groupBy(states, ({ platform }) => keyOf(platform));
  const rankOf = ({ rows }: { rows: readonly ConnectedChannel[] }) =>
    Math.min(...rows.map(({ platform }) => platform.rank[factsOf(region).market]));
  return [...groups]
    .flatMap(([key, rows]): IMChannelPlatformGroup[] => {
      const platforms = rows.map(({ platform }) => platform);
      const platform = platforms.find(({ id }) => id === key) ?? platforms[0];
      return platform
        ? [{ key, platform, bound: new Set(platforms.map(({ id }) => id)), rows: rows.toSorted(inOrder) }]
        : [];
    })
    .toSorted((a, b) => compareRanks(rankOf(a), rankOf(b)) || a.key.localeCompare(b.key));
}

/** Two messengers that nobody here knows are both endlessly far down. */
const compareRanks = (a: number, b: number) => (a === b ? 0 : a - b);

/** What no agent is reached on yet. A Lark channel leaves Feishu to add, and the reverse. */
export function platformChoicesWithoutBindings(
  available: readonly AvailablePlatform[],
  groups: readonly IMChannelPlatformGroup[],
  region: Region,
): AvailablePlatform[] {
  const bound = new Set(groups.flatMap((group) => [...group.bound]));
  return available
    .filter(({ platform, availableStatus }) => availableStatus !== "default-agent-bound" && !bound.has(platform.id))
    .toSorted((a, b) => compareRanks(a.platform.rank[factsOf(region).market], b.platform.rank[factsOf(region).market]));
}

/** Whether a row stands for this messenger: a Feishu channel may in truth be one of Lark. */
export function platformStateMatches({ platform: own, channel }: ConnectedChannel, platform: PlatformConfig): boolean {
  if (platform.id !== "feishu" && platform.id !== "lark") return own.id === platform.id;
  if (!channel) return own.id === platform.id;
  return isFeishuFamily(own.id) && feishuStoredDomainMatches(channel, platform.id);
}
