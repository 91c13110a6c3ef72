import { isRecord, listOrNull, type Reader } from "#shared/readers.ts";
import { call, type CallLimits, domain, path } from "../device-call.ts";
import { deviceAgent, type DeviceAgent } from "./agent-record.ts";

/** The main agent needs no name of its own. */
export const listedAgent: Reader<DeviceAgent> = (row) =>
  deviceAgent(isRecord(row) ? { ...row, name: row["name"] ?? "" } : row);

const agents: Reader<DeviceAgent[]> = (answer) =>
  listOrNull(listedAgent)(isRecord(answer) ? answer["agents"] : (answer ?? null));

/** The agents that live on the device. */
export const createAgentsDomain = domain({
  getAgents: (limits?: CallLimits) => call("GET", "/api/v1/agent/agents", { ...limits, reads: agents }),
  /** Answers agents that the list hides, too. */
  getAgent: (agentId: string, limits?: CallLimits) =>
    call("GET", path`/api/v1/agent/agents/${agentId}`, { ...limits, reads: listedAgent }),
});
