import { anything } from "#shared/readers.ts";
import { RECORD_ANSWER } from "../answer-limits.ts";
import { call, domain, path } from "../device-call.ts";
import { unwrapped } from "./hardware-answer.ts";

const SMART_HOME = "/api/v1/hardware-connectors/smart-home";
const LOCAL = `${SMART_HOME}/local-service`;
const DISCOVERY = `${SMART_HOME}/bridges/discovery-sessions`;
const AUTHORIZATION = `${SMART_HOME}/bridges/authorization-sessions`;
const COMPUTERS = "/api/v1/hardware-connectors/powershell/computers";

/** Their readers stand with what they are for. */
const raw = (timeoutMs: number) => ({ timeoutMs, maxBytes: RECORD_ANSWER, reads: unwrapped(anything) });
const accepted = { acceptedHttpStatuses: [202] };
const usage = { timeoutMs: 5000, maxBytes: 4096, reads: unwrapped(anything), disableFailover: true };
const usageOf = (nodeId: string) => COMPUTERS + path`/${nodeId}/agent-usage`;

/** Home Assistant beside the device or on it, and the computers that work for agents. */
export const createSmartHomeDomain = domain({
  listSmartHomeDevices: () => call("GET", `${SMART_HOME}/devices`, raw(10_000)),
  saveSmartHomeSelection: (bridgeId: string, sourceIds: readonly string[]) =>
    call("PUT", SMART_HOME + path`/bridges/${bridgeId}/import-selection`, {
      timeoutMs: 10_000,
      body: { source_ids: sourceIds },
    }),
  syncSmartHomeBridge: (bridgeId: string) =>
    call("POST", SMART_HOME + path`/bridges/${bridgeId}/sync`, { ...raw(20_000), ...accepted }),
  beginSmartHomeDiscovery: () => call("POST", DISCOVERY, raw(5000)),
  readSmartHomeDiscovery: (id: string) => call("GET", DISCOVERY + path`/${id}`, raw(5000)),
  endSmartHomeDiscovery: (id: string) => call("DELETE", DISCOVERY + path`/${id}`, { timeoutMs: 5000 }),
  beginSmartHomeAuthorization: (origin: string) => call("POST", AUTHORIZATION, { ...raw(10_000), body: { origin } }),
  renewSmartHomeAuthorization: (bridge: string) =>
    call("POST", SMART_HOME + path`/bridges/${bridge}/reauthorize`, raw(10_000)),
  answerSmartHomeAuthorization: (id: string, body: { code: string; state: string }) =>
    call("POST", AUTHORIZATION + path`/${id}/callback`, { ...raw(15_000), ...accepted, body }),
  readSmartHomeAuthorization: (id: string) => call("GET", AUTHORIZATION + path`/${id}`, raw(5000)),
  turnLocalSmartHome: (how: "start" | "stop") => call("POST", `${LOCAL}/${how}`, { ...raw(60_000), ...accepted }),
  syncLocalSmartHome: () => call("POST", `${LOCAL}/sync`, { ...raw(20_000), ...accepted }),
  commissionMatter: (code: string) =>
    call("POST", `${LOCAL}/matter/commission`, { ...raw(95_000), ...accepted, body: { code } }),

  listWorkingComputers: () => call("GET", COMPUTERS, raw(5000)),
  getComputerUsage: (nodeId: string) => call("GET", usageOf(nodeId), usage),
  setComputerUsage: (nodeId: string, enabled: boolean, expected_revision: number) =>
    call("PATCH", usageOf(nodeId), { ...usage, body: { enabled, expected_revision } }),
});
