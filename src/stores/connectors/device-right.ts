import { t } from "#src/i18n/obsidian.ts";
import type { AgentConnectorPolicy } from "#src/services/connectors/policies/rows.ts";
import { tellUser } from "#src/utils/notices.ts";
import { getCurrentLocalServerClient } from "../connection/index.ts";

const VAULT = "obsidian";
const LIMITS = { timeoutMs: 8000 };
const isOn = (level: string | undefined) => level === "read" || level === "write";

/** Whether an agent may read the user's notes is the device's to say: what the cloud has about it doesn't count. */
export async function withDeviceRight(
  agentId: string,
  policies: readonly AgentConnectorPolicy[],
): Promise<readonly AgentConnectorPolicy[]> {
  const client = getCurrentLocalServerClient();
  const right = await client?.getAgentDataAccess(agentId, VAULT, LIMITS).catch(() => undefined);
  if (!right || client !== getCurrentLocalServerClient()) return policies;
  const own = { agent_id: agentId, provider_id: VAULT, enabled: isOn(right.level), disabled_tools: [] };
  return [...policies.filter(({ provider_id: id }) => id !== VAULT), own as AgentConnectorPolicy];
}

/** Lets an agent read the user's notes, or no more. One that may write keeps that. Fails unless the device has it so. */
export async function changeDeviceRight(agentId: string, enabled: boolean): Promise<void> {
  const client = getCurrentLocalServerClient();
  if (!client) throw new Error("DEVICE_LOCAL_CONNECTOR_UNAVAILABLE");
  const isAsWanted = async () => isOn((await client.getAgentDataAccess(agentId, VAULT, LIMITS)).level) === enabled;
  if (await isAsWanted()) return;
  const answer = await client
    .setAgentDataAccess(agentId, enabled ? "read" : "off", VAULT, LIMITS)
    .catch(() => undefined);
  if (!(await isAsWanted())) throw new Error("DEVICE_LOCAL_CONNECTOR_MUTATION_NOT_APPLIED");
  if (answer?.persisted_but_running_instance_unchanged) tellUser("info", t("obsidian:agents.restart"));
}
