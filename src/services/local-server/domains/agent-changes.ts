import { filledText, list, openRecord, optional, or, text, type ReadBy } from "#shared/readers.ts";
import type { LocalServerCore } from "../core.ts";
import { call, type CallLimits, domain, path } from "../device-call.ts";
import { createAgent, type AgentCreation, readCreateOperation } from "./agent-creation.ts";
import { listedAgent } from "./agents.ts";

const open = openRecord({});
const LONGEST_TEXT = 8_000_000;
const content = optional(text(LONGEST_TEXT));
const configFile = openRecord({ file_key: optional(text(256)), content });
const listedConfigFile = openRecord({ file_key: filledText(256), content });

const memory = openRecord({ title: optional(text(LONGEST_TEXT)), body: optional(text(LONGEST_TEXT)) });
/** What the agent knows of the user and of its work; other fields come as the device sends them. */
const profile = openRecord({ user: or(list(memory), []), memory: or(list(memory), []) });
export type AgentProfile = ReadBy<typeof profile>;

const LARGEST_AVATAR = 2 * 1024 * 1024;

function avatarForm(file: Blob, filename: string): FormData {
  if (file.size > LARGEST_AVATAR) throw new Error("Agent avatar image must be 2 MB or smaller");
  const form = new FormData();
  form.append("avatar", file, filename);
  return form;
}

const agentPath = (agentId: string) => path`/api/v1/agent/agents/${agentId}`;
const configPath = (agentId: string, fileKey: string) => agentPath(agentId) + path`/configs/${fileKey.toUpperCase()}`;

const calls = domain({
  /** Null when the device says no more than yes. */
  updateAgent: (agentId: string, changes: Record<string, unknown>) =>
    call("PUT", agentPath(agentId), { body: changes, reads: or(listedAgent, null) }),
  deleteAgent: (agentId: string, limits?: CallLimits) => call("DELETE", agentPath(agentId), limits),
  uploadAgentAvatar: (agentId: string, file: Blob, filename = "avatar.jpg") =>
    call("POST", `${agentPath(agentId)}/avatar`, { body: avatarForm(file, filename), reads: or(open, {}) }),

  listAgentConfigs: (agentId: string) =>
    call("GET", `${agentPath(agentId)}/configs`, {
      reads: (answer) => list(listedConfigFile)(answer ?? []),
    }),
  getAgentConfig: (agentId: string, fileKey: string) =>
    call("GET", configPath(agentId, fileKey), { reads: configFile }),
  upsertAgentConfig: (agentId: string, fileKey: string, content: string) =>
    call("PUT", configPath(agentId, fileKey), { body: { content } }),
  getAgentProfile: (agentId: string) => call("GET", `${agentPath(agentId)}/profile`, { reads: profile }),
  patchAgentProfile: (agentId: string, patch: Record<string, unknown>) =>
    call("PATCH", `${agentPath(agentId)}/profile`, { body: patch, reads: profile }),
  getAgentStatus: (agentId: string) => call("GET", `${agentPath(agentId)}/status`, { reads: open }),
});

/** What makes, changes and removes an agent. */
export const createAgentChangesDomain = (core: LocalServerCore) => ({
  ...calls(core),
  /** Settles when the agent is there. */
  createAgent: (agent: Record<string, unknown>, options?: AgentCreation) => createAgent(core, agent, options),
  getAgentCreateOperation: (operationId: string) => readCreateOperation(core, operationId),
});
