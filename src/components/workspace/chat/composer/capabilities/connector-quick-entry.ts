import { factsOf, type Region } from "#shared/regions.ts";
import { connectorStatus } from "#src/services/connectors/index.ts";
import type { ChatConnectorAccountRow } from "#src/services/connectors/policies/chat-rows.ts";
import { compactConnectorKey, RECOMMENDED } from "#src/services/connectors/recommended.ts";

type Row = Pick<ChatConnectorAccountRow, "id" | "targetKind" | "providerId" | "name" | "enabled"> & {
  provider: { connections: readonly Parameters<typeof connectorStatus>[0][] };
};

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
    ...RECOMMENDED[factsOf(region).market].map(firstKnown),
    ...rows.filter(isConnected),
  ].filter((row) => row !== undefined);
  return [...new Map(chosen.map((row) => [row.id, row])).values()];
}
