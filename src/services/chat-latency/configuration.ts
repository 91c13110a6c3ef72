import { constant, isRecord, matching, oneOf, optional, type ReadBy, record } from "#shared/readers.ts";

export const identifier = matching(/^[\w.:@-]{1,512}$/, 512);

const fields = {
  enabled: constant(true),
  manifest_version: identifier,
  sample_id: identifier,
  conversation: oneOf("new", "history"),
  clock_domain: identifier,
  /** The way that is to be measured. */
  network_path: oneOf("LAN", "P2P"),
  trace_status: oneOf("observed", "unavailable"),
  trace_id: optional(identifier),
};
const read = record(fields);
export type ProbeConfiguration = ReadBy<typeof read>;

declare global {
  // A harness outside of the application puts it there before it sends the message that it measures.
  var __morvaneChatUxProbeConfig: unknown;
}

/** What an outside harness wants to have measured. Anything but exactly that measures nothing. */
export function probeConfiguration(
  given: unknown = globalThis.__morvaneChatUxProbeConfig,
): ProbeConfiguration | undefined {
  const known = read(given);
  if (!known || !isRecord(given) || Object.keys(given).some((key) => !Object.hasOwn(fields, key))) return undefined;
  const hasTrace = given["trace_id"] !== undefined;
  return hasTrace === (known.trace_status === "observed") && (!hasTrace || known.trace_id) ? known : undefined;
}
