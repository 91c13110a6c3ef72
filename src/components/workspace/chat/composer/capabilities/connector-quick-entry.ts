import {
  type ConnectorAccount,
  type ConnectorProvider,
  connectorStatus,
  isConnectorActive,
} from "#src/services/connectors/index.ts";
import type { ConnectorPolicy } from "./visible-skills.ts";

type Connection = Parameters<typeof connectorStatus>[0];

/** A connector as the chat may list it. */
export type ConnectorItem = {
  accountActive: boolean;
  row: {
    id: string;
    targetKind: "app" | "custom_api" | "custom_mcp";
    providerId: string;
    name: string;
    provider: { connections: readonly Pick<ConnectorAccount, "id" | "status" | "unified_state">[] };
    connection?: Connection | undefined;
  };
};

export const connectorItem = (provider: ConnectorProvider): ConnectorItem => ({
  accountActive: isConnectorActive(provider),
  row: { id: provider.id, targetKind: "app", providerId: provider.id, name: provider.name, provider },
});

/** An agent may use whatever the user has connected. */
export const policyOf = ({ accountActive, row }: ConnectorItem): ConnectorPolicy => ({
  provider_id: row.providerId,
  enabled: accountActive,
});

/** What most people connect first. A service can be known by several names; one of them is enough. */
const SLOTS: Readonly<Record<"CN" | "Global", readonly (readonly string[])[]>> = {
  CN: [["feishu", "lark"], ["dingtalk"], ["wecom", "wechat-work"], ["wps", "kdocs"], ["weread"], ["obsidian"]],
  Global: [["gmail", "google-mail"], ["google-calendar"], ["outlook"], ["notion"], ["slack"], ["github"]],
};

const compactConnectorKey = (name: string): string => name.toLowerCase().replace(/[^\p{L}\p{N}]/gu, "");

/** Few connectors instead of all: what is asked for, the region's usual ones, and whatever the user has connected. */
export function selectConnectorQuickEntryItems(
  items: readonly ConnectorItem[],
  region: string,
  focusProviderId?: string,
): ConnectorItem[] {
  const known = (alias: string) =>
    items.find(
      ({ row }) =>
        row.targetKind === "app" &&
        [row.providerId, row.name].some((name) => compactConnectorKey(name) === compactConnectorKey(alias)),
    );
  const firstKnown = (aliases: readonly string[]) => aliases.map(known).find((item) => item !== undefined);
  const isConnected = ({ accountActive, row: { provider, connection } }: ConnectorItem) =>
    accountActive ||
    [...provider.connections, ...(connection ? [connection] : [])].some((one) => connectorStatus(one) !== "revoked");

  const chosen = [
    focusProviderId ? known(focusProviderId) : undefined,
    ...SLOTS[region === "CN" ? "CN" : "Global"].map(firstKnown),
    ...items.filter(isConnected),
  ].filter((item) => item !== undefined);
  return [...new Map(chosen.map((item) => [item.row.id, item])).values()];
}
