export {
  connectorStatus,
  deriveConnectorAccountRowState,
  deriveConnectorProviderAccountState,
  type ConnectorAccountRowState,
  type ConnectorAuthorizationIntent,
  type ConnectorProviderAccountState,
} from "./account-state.ts";
export { listConnectors, listConnectorsPage } from "./cloud-api.ts";
export type { ConnectorAccount, ConnectorAuthorization, ConnectorProvider } from "./records.ts";
import { connectorStatus } from "./account-state.ts";
import type { ConnectorProvider } from "./records.ts";

export const isConnectorActive = ({ status, unified_state, connections }: ConnectorProvider): boolean =>
  ["active", "enabled"].includes(status) &&
  unified_state !== "external_blocked" &&
  connections.some((one) => connectorStatus(one) === "active");
