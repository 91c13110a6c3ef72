import { factsOf, type Region, type RegionFacts } from "#shared/regions.ts";
import { connectorStatus } from "#src/services/connectors/index.ts";
import type { ChatConnectorAccountRow } from "#src/services/connectors/policies/chat-rows.ts";
import type { ConnectorPolicy } from "./visible-skills.ts";

type Row = Pick<ChatConnectorAccountRow, "id" | "targetKind" | "providerId" | "name" | "enabled"> & {
  provider: { connections: readonly Parameters<typeof connectorStatus>[0][] };
};

/** An agent may use whatever the user has connected. */
export const policyOf = ({ providerId, targetKind, targetId, enabled }: ChatConnectorAccountRow): ConnectorPolicy => ({
  provider_id: providerId,
  target_kind: targetKind,
  target_id: targetId,
  enabled,
});

/** What most people connect first. A service can be known by several names; one of them is enough. */
const SLOTS: Readonly<Record<RegionFacts["market"], readonly (readonly string[])[]>> = {
  CN: [["feishu", "lark"], ["dingtalk"], ["wecom", "wechat-work"], ["wps", "kdocs"], ["weread"], ["obsidian"]],
  Global: [["gmail", "google-mail"], ["google-calendar"], ["outlook"], ["notion"], ["slack"], ["github"]],
};

const compactConnectorKey = (name: string): string => name.toLowerCase().replace(/[^\p{L}\p{N}]/gu, "");

/** Few connectors instead of all: what is asked for, the region's usual ones, and whatever the user has connected. */
export function selectConnectorQuickEntryItems<Item extends Row>(
  rows: readonly Item[],
  region: Region,
  focusProviderId?: string,
): Item[] {
  const known = (alias: string) =>
    rows.find(
      ({ targetKind, providerId, name }) =>
        targetKind === "app" &&
        [providerId, name].some((called) => compactConnectorKey(called) === compactConnectorKey(alias)),
    );
  const firstKnown = (aliases: readonly string[]) => aliases.map(known).find((row) => row !== undefined);
  const isConnected = ({ enabled, provider }: Item) =>
    enabled || provider.connections.some((one) => connectorStatus(one) !== "revoked");

  const chosen = [
    focusProviderId ? known(focusProviderId) : undefined,
    ...SLOTS[factsOf(region).market].map(firstKnown),
    ...rows.filter(isConnected),
  ].filter((row) => row !== undefined);
  return [...new Map(chosen.map((row) => [row.id, row])).values()];
}
