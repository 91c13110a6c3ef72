export {
  connectorStatus,
  isKnownState,
  deriveConnectorAccountRowState,
  deriveConnectorProviderAccountState,
  type ConnectorAccountRowState,
  type ConnectorAuthorizationIntent,
  type ConnectorProviderAccountState,
} from "./account-state.ts";
export { listConnectors, listConnectorsPage } from "./cloud-api.ts";
export type { ConnectorAccount, ConnectorAuthorization, ConnectorProvider } from "./records.ts";
