import type { ChatConnectorOverride } from "../../local-server/index.ts";
import { connectorStatus } from "../account-state.ts";
import { connectorAccountUsageAllows, type ConnectorAccountUsageView } from "../account-usage.ts";
import { isSameConnectorTool } from "../guides/tool-error.ts";
import type { ConnectorAccount } from "../records.ts";
import { isDeviceLocal, isOffered } from "./chat-rows.ts";
import type { AgentConnectorPolicyRow } from "./rows.ts";

/** What keeps an agent from a service. */
export type InTheWay =
  | { at: "signIn" | "agent" | "tool" | "chat" }
  /** All accounts that the agent could have are off for the agents of this device. */
  | { at: "device"; accounts: readonly ConnectorAccount[] }
  /** The agent was given one that is gone, or nobody has said which of several it gets. */
  | { at: "account"; accounts: readonly ConnectorAccount[] }
  /** No switch helps: it doesn't work now, or nobody knows whether it does. */
  | { at: "notReady" | "unknown" };

type Switches = {
  usage: ConnectorAccountUsageView | undefined;
  /** What was decided for the agent hasn't been read. */
  isAgentUnknown?: boolean;
  tool?: string | undefined;
  /** What was chosen for a chat. Undefined where nobody has chosen: then all is on. */
  choice?: readonly ChatConnectorOverride[] | undefined;
};

/**
 * Whether an agent can use a service: undefined, or the first switch that is off. The order is that in which a user would
 * look: the sign-in, the device's switch for the account, the agent's, the tool's, the chat's.
 */
export function inTheWayOf(row: AgentConnectorPolicyRow, switches: Switches): InTheWay | undefined {
  const { policy, inheritedDefaultPolicy, defaultPolicyDisabledTools, provider } = row;
  const { isAgentUnknown = false, tool, choice } = switches;
  const before = isDeviceLocal(provider)
    ? localInTheWay(row)
    : row.targetKind === "app"
      ? accountInTheWay(row, switches)
      : !row.active && ({ at: "notReady" } as const);
  if (before) return before;
  if (!isAgentUnknown && !(policy?.enabled ?? inheritedDefaultPolicy)) return { at: "agent" };
  const toolsOff = isAgentUnknown ? [] : (policy?.disabled_tools ?? defaultPolicyDisabledTools);
  if (tool && toolsOff.some((name) => isSameConnectorTool(row.providerId, name, tool))) return { at: "tool" };
  // From the first choice on only what is listed is on. Notes stay, as no device lists them by itself.
  const isOn = choice?.find((one) => one.provider === row.providerId)?.enabled ?? (!choice || isDeviceLocal(provider));
  return isOn ? undefined : { at: "chat" };
}

/** The device itself says whether there are notes, and who may read them. */
function localInTheWay({ active, policy }: AgentConnectorPolicyRow): InTheWay | undefined {
  if (!active) return { at: "signIn" };
  return policy ? undefined : { at: "unknown" };
}

function accountInTheWay(
  { policy, provider, providerId, activeConnections, selectedConnection }: AgentConnectorPolicyRow,
  { usage, isAgentUnknown = false }: Switches,
): InTheWay | undefined {
  const signedIn = activeConnections.filter((one) => connectorStatus(one) === "active");
  if (!signedIn.length) return { at: "signIn" };
  if (!isOffered(provider)) return { at: "notReady" };
  const isBound = Boolean(policy?.connection_id ?? policy?.default_account_alias);
  const accounts = isBound ? signedIn.filter(({ id }) => id === selectedConnection?.id) : signedIn;
  if (!accounts.length) return { at: "account", accounts: signedIn };
  if (usage?.status === "error") return { at: "unknown" };
  if (!accounts.some((one) => connectorAccountUsageAllows(usage, one.id, providerId))) {
    const off = accounts.filter((one) => usage?.accounts[one.id]?.enabled === false);
    return off.length > 0 ? { at: "device", accounts: off } : { at: "notReady" };
  }
  // Without switches on the device nobody decides between several.
  const isUndecided = usage?.status === "legacy" && !isAgentUnknown && accounts.length > 1;
  return isUndecided ? { at: "account", accounts } : undefined;
}
