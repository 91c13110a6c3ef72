import { count, flag, matching, oneOf, optional, record, text, type ReadBy } from "#shared/readers.ts";

/** How far an agent has learnt to use connectors. */
export const parseConnectorGuideStatus = record({
  supported: flag,
  state: oneOf("pending", "preparing", "ready", "stale", "upgrade_required", "unavailable"),
  reader_version: count,
  software_protocol: count,
  bundle_sha256: optional(matching(/^[0-9a-f]{64}$/i)),
  agent_id: optional(text(256)),
});
export type ConnectorGuideStatus = ReadBy<typeof parseConnectorGuideStatus>;
