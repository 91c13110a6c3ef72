import { list, openRecord, or, text } from "#shared/readers.ts";
import type { LocalServerCore } from "../core.ts";
import { call, type CallLimits, domain, run } from "../device-call.ts";
import type { RequestLimits } from "../request-path.ts";

const open = openRecord({});
const capabilities = openRecord({ capabilities: or(list(text(256)), []) });
const catalog = openRecord({ connections: or(list(open), []) });

const CUSTOM = "/api/v1/connectors/custom-local";
type Fields = Record<string, unknown>;

/** Connections that users set up themselves and that live on the device. */
export const createCustomConnectorsDomain = domain({
  getCustomConnectorRuntimeCapabilities: (limits?: CallLimits) =>
    call("GET", `${CUSTOM}/capabilities`, { ...limits, reads: capabilities }),
  getCustomMCPCatalog: (
    connection_ids: readonly string[],
    { refresh, ...limits }: CallLimits & { refresh?: boolean } = {},
  ) => call("POST", `${CUSTOM}/catalog`, { ...limits, body: { connection_ids, refresh }, reads: catalog }),
  saveCustomMCPConfiguration: (configuration: Fields, limits?: CallLimits) =>
    call("POST", `${CUSTOM}/save`, { ...limits, body: configuration, reads: open }),
  preflightCustomConnector: (connection: Fields, limits?: CallLimits) =>
    call("POST", `${CUSTOM}/test`, { ...limits, body: { connection }, reads: open }),
  diagnoseCustomConnectorURL: (target: Fields, limits?: CallLimits) =>
    call("POST", `${CUSTOM}/diagnose-url`, { ...limits, body: target, reads: open }),
});

/** Lets the device forget what it held for connector accounts that were revoked or deleted. */
export const clearConnectorAccountRuntimeState = (
  core: LocalServerCore,
  { isCurrent }: Pick<RequestLimits, "isCurrent"> = {},
): Promise<void> => run(core, call("POST", "/api/v1/connectors/accounts/runtime/clear", { isCurrent }));
