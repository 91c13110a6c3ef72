import { filledText, isRecord, list, optional, or, record, text, type ReadBy } from "#shared/readers.ts";
import { request } from "../account/index.ts";

const CATALOGUE_PATH = "/agent/v1/api/connectors";
const MOST_AT_ONCE = 100;

const account = record({ id: text(512), status: or(text(64), ""), unified_state: optional(text(64)) });
const provider = record({
  id: filledText(128),
  name: filledText(256),
  status: or(text(64), ""),
  unified_state: optional(text(64)),
  connections: or(list(account), []),
});

/** A service that agents can reach with an account of the user, and the accounts that there are. */
export type ConnectorProvider = ReadBy<typeof provider>;
export type ConnectorAccount = ReadBy<typeof account>;

const catalogue = record({ providers: list(provider) });

/** The services that the cloud can connect. */
export async function listConnectors(signal?: AbortSignal): Promise<ConnectorProvider[]> {
  const query = new URLSearchParams({ client_type: "desktop", projection: "catalog", page_size: String(MOST_AT_ONCE) });
  const { data } = await request(`${CATALOGUE_PATH}?${query}`, { signal });
  const read = isRecord(data) ? catalogue(data) : undefined;
  if (!read) throw new Error("The cloud answered no list of connectors");
  return read.providers;
}

/** The state that counts is the one that the cloud has worked out itself. */
export const connectorStatus = ({ status, unified_state }: ConnectorAccount): string => unified_state ?? status;

export const isConnectorActive = ({ status, unified_state, connections }: ConnectorProvider): boolean =>
  ["active", "enabled"].includes(status) &&
  unified_state !== "external_blocked" &&
  connections.some((one) => connectorStatus(one) === "active");
