import { notesOnDevice, OBSIDIAN } from "#src/services/connectors/cloud-api.ts";
import { isDeviceLocal } from "#src/services/connectors/policies/chat-rows.ts";
import type { AgentConnectorPolicy } from "#src/services/connectors/policies/rows.ts";
import type { ConnectorAccount, ConnectorProvider } from "#src/services/connectors/records.ts";
import { bindingOf, deviceBindingName } from "#src/services/devices/index.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { tellUser } from "#src/utils/notices.ts";

/*
 * Obsidian works in the files of the user's device. So the device knows whether a vault is connected and which agents may
 * read it, and everybody who asks the cloud for its connectors hears that of the device.
 */

const READ_MS = 3000;
const CHANGE_MS = 10_000;
const READING = { timeoutMs: READ_MS, retryUnavailable: false };

/** Only the application on the vault's own computer can connect it, and no window with a single conversation. */
export const canConnectObsidian = (): boolean => desktop()?.obsidian?.connect !== undefined;

/** So begins the name of each password with which Obsidian opens the device's folder, wherever it runs. */
export const OBSIDIAN_PASSWORD = "Obsidian: ";

export function nameOfDevice(sn: string): string | undefined {
  const device = bindingOf(useRelayStore.getState().devices, sn);
  return device && deviceBindingName(device);
}

async function accountOn(client: LocalServerClient): Promise<ConnectorAccount | undefined> {
  const [{ enabled, running }, passwords] = await Promise.all([
    client.getDavState(READING),
    client.listDavCredentials(READING),
  ]);
  // Other programs have passwords of their own, and no notes.
  const ofObsidian = passwords.filter(({ label }) => label?.startsWith(OBSIDIAN_PASSWORD));
  const used = Math.max(0, ...ofObsidian.map(({ last_used_at: at = 0 }) => at));
  if (enabled !== true || running === false || !used) return undefined;
  const { deviceSn: sn } = client;
  const name = nameOfDevice(sn);
  return {
    id: `device-local:${sn}:${OBSIDIAN}`,
    provider_id: OBSIDIAN,
    account_alias: sn,
    ...(name && { account_display_name: name }),
    account_external_id: sn,
    status: "active",
    unified_state: "active",
    scopes: [`${OBSIDIAN}:read`],
    last_used_at: new Date(used * 1000).toISOString(),
  };
}

async function withAccount(providers: ConnectorProvider[]): Promise<ConnectorProvider[]> {
  const known = providers.find((one) => one.id === OBSIDIAN && isDeviceLocal(one));
  if (!known) return providers;
  const client = getCurrentLocalServerClient();
  const account =
    client &&
    (await accountOn(client).catch((error: unknown) => {
      console.warn("[device-local-connectors] project Obsidian status failed:", error);
    }));
  const canConnect = canConnectObsidian();
  const own = {
    ...known,
    // Elsewhere its page helps on.
    authorization_disabled: !canConnect,
    authorization_available: canConnect,
    connections: account && client === getCurrentLocalServerClient() ? [account] : [],
  };
  return providers.map((one) => (one === known ? own : one));
}

const policyFor = (agentId: string, enabled: boolean): AgentConnectorPolicy => ({
  agent_id: agentId,
  provider_id: OBSIDIAN,
  target_kind: "app",
  target_id: OBSIDIAN,
  enabled,
  disabled_tools: [],
});

const isIn = (level: string | undefined): boolean => level === "read" || level === "write";

async function policyOf(agentId: string): Promise<AgentConnectorPolicy | undefined> {
  const client = getCurrentLocalServerClient();
  try {
    const told = await client?.getAgentDataAccess(agentId, undefined, { timeoutMs: READ_MS });
    return told && client === getCurrentLocalServerClient() ? policyFor(agentId, isIn(told.level)) : undefined;
  } catch (error) {
    console.warn("[device-local-connectors] project Agent vault permission failed:", error);
    return undefined;
  }
}

/** An agent that may write already keeps that when it is allowed to read. */
async function allow(agentId: string, enabled: boolean): Promise<AgentConnectorPolicy> {
  const client = getCurrentLocalServerClient();
  if (!client) throw new Error("DEVICE_LOCAL_CONNECTOR_UNAVAILABLE");
  const requireCurrent = () => {
    if (client !== getCurrentLocalServerClient()) throw new Error("DEVICE_LOCAL_CONNECTOR_SCOPE_CHANGED");
  };
  const isSo = async () => {
    const { level } = await client.getAgentDataAccess(agentId, undefined, { timeoutMs: READ_MS });
    requireCurrent();
    return isIn(level) === enabled;
  };
  /** The agent is at work, and goes on with what it was given. */
  let isForLater = false;
  // A second try for a device that took the first one and kept the old state, or whose answer was lost.
  for (let left = 2; left > 0 && (isForLater || !(await isSo())); left--) {
    const answer = await client
      .setAgentDataAccess(agentId, enabled ? "read" : "off", undefined, { timeoutMs: CHANGE_MS })
      .catch((error: unknown) => {
        if (left === 1 && !isForLater) throw error;
      });
    requireCurrent();
    if (answer) isForLater = answer.persisted_but_running_instance_unchanged ?? false;
  }
  if (!(await isSo())) throw new Error("DEVICE_LOCAL_CONNECTOR_MUTATION_NOT_APPLIED");
  if (isForLater) {
    const { t } = await import("#src/i18n/obsidian.ts");
    tellUser("info", t("obsidian:agents.restart"));
  }
  return policyFor(agentId, enabled);
}

Object.assign(notesOnDevice, { withAccount, policyOf, allow });
