import {
  count,
  filledText,
  flag,
  isRecord,
  matching,
  oneOf,
  optional,
  record,
  type ReadBy,
  type Reader,
} from "#shared/readers.ts";

const version = matching(/^[0-9a-z][\w.+-]{0,63}$/i);
const digest = matching(/^[0-9a-f]{64}$/);

const status = record({
  supported: flag,
  state: oneOf("pending", "preparing", "ready", "stale", "upgrade_required", "unavailable"),
  reader_version: count,
  software_protocol: count,
  bundle_sha256: optional(digest),
  region: optional(oneOf("cn", "overseas")),
  version: optional(version),
  agent_id: optional(filledText(256)),
  /** What became of the guides that were made for this agent. */
  apply_state: optional(oneOf("unknown", "ready", "pending", "custom", "using_local", "unavailable")),
  applied_version: optional(version),
  applied_sha256: optional(digest),
  applied_source: optional(matching(/^[a-z0-9][a-z0-9._-]{0,95}$/)),
});
/** How far an agent has learnt to use connectors. */
export type ConnectorGuideStatus = ReadBy<typeof status>;

/** A status whose bundle can't be told says nothing. */
export const parseConnectorGuideStatus: Reader<ConnectorGuideStatus> = (value) => {
  const read = status(value);
  const isNamed = isRecord(value) && value["bundle_sha256"] !== undefined;
  return isNamed && read?.bundle_sha256 === undefined ? undefined : read;
};
