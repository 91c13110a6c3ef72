import {
  constant,
  filledText,
  finite,
  flag,
  openRecord,
  or,
  record,
  type ReadBy,
  type Reader,
} from "#shared/readers.ts";
import type { LocalServerCore } from "./core.ts";
import { call, type CallLimits, run } from "./device-call.ts";

const atLeast =
  (least: number): Reader<number> =>
  (value) =>
    (finite(value) ?? 0) >= least ? (value as number) : undefined;

const logCapabilities = record({
  schema_version: constant(1),
  max_entries: atLeast(200),
  max_snapshot_bytes: atLeast(131_072),
  /** Three days. */
  retention_seconds: atLeast(259_200),
});
/** What the device keeps of a client's log. */
export type ClientLogCapabilities = ReadBy<typeof logCapabilities>;

const LOGS = "/api/v1/diagnostics/client-logs";

export async function fetchClientLogCapabilities(client: LocalServerCore): Promise<ClientLogCapabilities> {
  const read = logCapabilities(await client.request(`${LOGS}/capabilities`, { timeoutMs: 3000, maxBytes: 4096 }));
  if (!read) throw new Error("CLIENT_LOG_CAPABILITY_INVALID");
  return read;
}

/** Takes the place of what the device has of this client's log. */
export const replaceClientLogSnapshot = (client: LocalServerCore, snapshot: object): Promise<void> =>
  run(client, call("PUT", LOGS, { body: snapshot }));

const upload = openRecord({ status: or(filledText(64), "packing") });

/** Lets the device send its log to support, together with this client's. */
export const triggerLogUpload = (client: LocalServerCore, snapshot?: object): Promise<ReadBy<typeof upload>> =>
  run(client, call("POST", "/api/v1/diagnostics/log-upload", { body: { client_log: snapshot }, reads: upload }));

const plan = openRecord({ enabled: or(flag, false) });
const PLAN = "/api/v1/diagnostics/analysis-plan";

const progress = openRecord({
  status: or(filledText(64), ""),
  bundle_bytes: or(finite, 0),
  storage_full: or(flag, false),
});
export type LogUploadProgress = ReadBy<typeof progress>;

/** How far the device has come with that. */
export const fetchLogUpload = (client: LocalServerCore): Promise<LogUploadProgress> =>
  run(client, call("GET", "/api/v1/diagnostics/log-upload", { reads: progress }));

/** Whether the user lets the device send statistics. */
export const fetchAnalysisPlan = (client: LocalServerCore, limits?: CallLimits): Promise<ReadBy<typeof plan>> =>
  run(client, call("GET", PLAN, { ...limits, reads: plan }));

export const setAnalysisPlan = (client: LocalServerCore, enabled: boolean): Promise<ReadBy<typeof plan>> =>
  run(client, call("PUT", PLAN, { body: { enabled }, reads: plan }));
