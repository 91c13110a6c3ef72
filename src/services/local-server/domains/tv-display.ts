import { filledText, oneOf, openRecord, or, record, type ReadBy, type Reader } from "#shared/readers.ts";
import { RECORD_ANSWER } from "../answer-limits.ts";
import { call, type CallLimits, domain, path } from "../device-call.ts";
import { unwrapped } from "./hardware-answer.ts";
import { keyed } from "./keyed.ts";
import { rowsOf } from "./readers.ts";

const words: Reader<string[]> = (value) =>
  Array.isArray(value) ? value.filter((word) => typeof word === "string").slice(0, 16) : [];
const target = record({
  target_id: filledText(512),
  display_name: filledText(512),
  protocol: oneOf("dlna", "cast"),
  connection_state: oneOf("available", "connected"),
  capabilities: words,
});
/** A screen that the device can show things on. */
export type TVTarget = ReadBy<typeof target>;

const targets = unwrapped(rowsOf("targets", target, 64));
const session = unwrapped(or(openRecord({}), {}));
const limited = <T>(reads: Reader<T>, limits: CallLimits) => ({ ...limits, maxBytes: RECORD_ANSWER, reads });

export const createTVDisplayDomain = domain({
  listTVTargets: (limits: CallLimits = {}) => call("GET", "/api/v1/tv/targets", limited(targets, limits)),
  discoverTVTargets: (limits: CallLimits = {}) => call("POST", "/api/v1/tv/discover", limited(targets, limits)),
  setTVTargetConnected: (id: string, connected: boolean, limits: CallLimits = {}) =>
    call("PUT", path`/api/v1/tv/targets/${id}/connection`, {
      ...limited(unwrapped(target), limits),
      body: { connected },
      unreadable: "invalid_tv_target_response",
    }),
  startTVDisplay: (input: Record<string, unknown>, limits: CallLimits = {}) =>
    call("POST", "/api/v1/tv/sessions", {
      ...limited(session, limits),
      ...keyed(),
      body: input,
    }),
  controlTVDisplay: (id: string, action: string, position?: number, limits: CallLimits = {}) =>
    call("POST", path`/api/v1/tv/sessions/${id}/actions`, { ...limited(session, limits), body: { action, position } }),
});
