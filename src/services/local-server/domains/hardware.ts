import {
  anything,
  filledText,
  isRecord,
  list,
  listOrNull,
  oneOf,
  openRecord,
  optional,
  or,
  record,
  text,
  type ReadBy,
} from "#shared/readers.ts";
import { LIST_ANSWER, RECORD_ANSWER } from "../answer-limits.ts";
import { call, type CallLimits, domain, path, withQuery } from "../device-call.ts";
import { unwrapped } from "./hardware-answer.ts";
import { keyed } from "./keyed.ts";
import { isTrue, rowsOf, words } from "./readers.ts";

const HARDWARE = "/api/v1/hardware-connectors";
const PRINTERS = `${HARDWARE}/printers`;
const MOST_ROWS = 256;

const open = openRecord({});
const one = { maxBytes: RECORD_ANSWER, reads: unwrapped(or(open, {})) };

const printer = openRecord({
  printer_id: filledText(128),
  name: words(128),
  provider: words(64),
  enabled: isTrue,
  status: words(64),
});
export type HardwarePrinter3D = ReadBy<typeof printer>;
export type PrinterInput = { printer_id?: string } & Record<string, unknown>;

const candidate = openRecord({
  candidate_id: text(512),
  type: oneOf("camera", "printer3d", "pc_node", "tv"),
  name: text(512),
  capabilities: listOrNull(anything, 256),
});
const discovery = openRecord({
  schema_version: or(text(32), "2"),
  capability: or(text(128), "hardware.discovery.v2"),
  candidates: or(list(candidate, MOST_ROWS), []),
  partial: isTrue,
  network_scope: optional(anything),
  scope_capability: optional(anything),
});
/** What the device found in its network. */
export type HardwareDiscoveryResult = ReadBy<typeof discovery>;

const node = openRecord({ node_id: text(512) });
const nodes = record({ capability: or(text(128), "pc.node.v1"), nodes: or(list(node, MOST_ROWS), []) });
export type PCNodeList = ReadBy<typeof nodes>;

export type DiscoveryOptions = CallLimits & {
  cidr?: string | undefined;
  currentNetwork?: boolean | undefined;
  requestedTypes?: readonly string[] | undefined;
};

function scopeOf({ cidr, currentNetwork, requestedTypes = [] }: DiscoveryOptions) {
  const network_scope = cidr ? { cidr } : currentNetwork ? { mode: "current" } : undefined;
  return network_scope && { network_scope, requested_types: requestedTypes };
}

export const createHardwareDomain = domain({
  listHardwarePrinter3D: (limits: CallLimits = {}) =>
    call("GET", PRINTERS, { ...one, ...limits, reads: unwrapped(rowsOf("printers", printer, MOST_ROWS)) }),
  /** Makes a new printer when the input names none. */
  upsertHardwarePrinter3D: (input: PrinterInput, limits: CallLimits = {}) => {
    const id = input.printer_id?.trim();
    return id
      ? call("PUT", PRINTERS + path`/${id}`, { ...one, ...limits, body: input })
      : call("POST", PRINTERS, { ...one, ...limits, ...keyed(), body: input });
  },
  testHardwarePrinter3DDraft: (input: PrinterInput, limits: CallLimits = {}) =>
    call("POST", `${PRINTERS}/test-draft`, {
      ...limits,
      // It brings all that the printer has told of itself.
      maxBytes: LIST_ANSWER,
      body: input,
      reads: unwrapped(record({ printer })),
    }),
  setHardwarePrinter3DEnabled: (id: string, enabled: boolean, limits: CallLimits = {}) =>
    call("PUT", PRINTERS + path`/${id}/enabled`, { ...limits, body: { enabled }, reads: unwrapped(printer) }),
  deleteHardwarePrinter3D: (id: string, limits: CallLimits = {}) => call("DELETE", PRINTERS + path`/${id}`, limits),

  discoverHardwareV2: ({ timeoutMs, signal, ...scope }: DiscoveryOptions = {}) =>
    call("POST", `${HARDWARE}/discover`, {
      timeoutMs,
      signal,
      maxBytes: RECORD_ANSWER,
      body: scopeOf(scope),
      reads: unwrapped((answer) => discovery(isRecord(answer) ? answer : {})),
    }),
  listHardwarePCNodes: (limits: CallLimits = {}) =>
    call("GET", `${HARDWARE}/pc-nodes`, {
      ...limits,
      maxBytes: RECORD_ANSWER,
      reads: unwrapped((answer) => nodes(isRecord(answer) ? answer : {})),
    }),
  listClientDevicesPage: ({ limit = 64, cursor, ...limits }: CallLimits & { limit?: number; cursor?: string } = {}) =>
    call("GET", withQuery(`${HARDWARE}/client-devices`, { limit, cursor }), { ...one, ...limits }),
  renameHardwarePCNode: (id: string, name: string, limits: CallLimits = {}) =>
    call("PATCH", HARDWARE + path`/pc-nodes/${id}`, { ...limits, body: { display_name: name } }),
});
