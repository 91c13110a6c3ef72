import { create } from "zustand";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import {
  type ConnectorAccountUsage,
  type ConnectorAccountUsageApi,
  type ConnectorAccountUsageView,
  createConnectorAccountUsageApi,
} from "#src/services/connectors/account-usage.ts";
import { getCurrentLocalServerClient, useConnectionStore } from "#src/stores/connection/index.ts";
import { Changes } from "#src/utils/changes.ts";
import { currentConnectorIdentityKey } from "./identity.ts";

export type ConnectorAccountUsageScope = { key: string; api: ConnectorAccountUsageApi; isCurrent: () => boolean };
type Accounts = Readonly<Record<string, ConnectorAccountUsage>>;
type Flags = Readonly<Record<string, boolean>>;

type UsageState = {
  scopeKey: string | undefined;
  status: ConnectorAccountUsageView["status"];
  accounts: Accounts;
  /** Switches on their way to the device, and those that it refused. */
  pending: Flags;
  errors: Flags;
};

const nothing: UsageState = { scopeKey: undefined, status: "idle", accounts: {}, pending: {}, errors: {} };

/** Which accounts the agents of the connected device may use. */
export const useConnectorAccountUsageStore = create<UsageState>(() => nothing);
const { getState, setState } = useConnectorAccountUsageStore;

const switches = new Changes();

export async function loadConnectorAccountUsage(scope: ConnectorAccountUsageScope): Promise<void> {
  if (getState().scopeKey !== scope.key) setState({ ...nothing, scopeKey: scope.key });
  const isStill = () => scope.isCurrent() && getState().scopeKey === scope.key;
  try {
    const answer = await switches.ask(async () => ({ snapshot: await scope.api.list() }), isStill);
    if (!answer) return;
    const { snapshot } = answer;
    if (!snapshot) return setState({ status: "legacy", accounts: {}, errors: {} });
    // What is being switched stands in its own answer.
    const { accounts: before, pending } = getState();
    const read = snapshot.accounts.map((one) => {
      const own = before[one.connection_id];
      return [one.connection_id, pending[one.connection_id] && own ? own : one] as const;
    });
    setState({ status: "ready", accounts: Object.fromEntries(read), errors: {} });
  } catch {
    if (isStill()) setState({ status: Object.keys(getState().accounts).length ? "stale" : "error" });
  }
}

/** Fails when the device has it otherwise in the end. */
export async function setConnectorAccountEnabled(
  scope: ConnectorAccountUsageScope,
  connectionId: string,
  enabled: boolean,
): Promise<void> {
  const isStill = () => scope.isCurrent() && getState().scopeKey === scope.key;
  const current = isStill() ? getState().accounts[connectionId] : undefined;
  if (!current) throw new Error("connector_account_usage_unknown");
  if (getState().pending[connectionId]) return;
  const flag = (which: "pending" | "errors", value: boolean) =>
    setState((state) => ({ [which]: { ...state[which], [connectionId]: value } }));
  flag("pending", true);
  flag("errors", false);
  try {
    const saved = await scope.api.set(current, enabled);
    switches.made();
    if (!isStill()) return;
    setState(({ accounts }) => ({ accounts: { ...accounts, [connectionId]: saved } }));
    flag("pending", false);
  } catch (error) {
    if (!isStill()) return;
    flag("pending", false);
    // Only the answer may have been lost, or somebody else has switched it. What the device has now is shown.
    await loadConnectorAccountUsage(scope);
    if (!isStill() || getState().accounts[connectionId]?.enabled === enabled) return;
    flag("errors", true);
    throw error;
  }
}

export const clearConnectorAccountUsage = (): void => setState(nothing, true);

let cached: { client: LocalServerClient; identityKey: string; scope: ConnectorAccountUsageScope } | undefined;
let generation = 0;

/** One for all screens, as long as device, account and region stay. */
export function captureUsageScope(
  client: LocalServerClient | undefined,
  identityKey: string,
): ConnectorAccountUsageScope | undefined {
  if (!client) return undefined;
  if (cached?.client === client && cached.identityKey === identityKey && cached.scope.isCurrent()) return cached.scope;
  const { result } = useConnectionStore.getState();
  const isCurrent = () =>
    useConnectionStore.getState().result === result && currentConnectorIdentityKey() === identityKey;
  const scope = {
    key: JSON.stringify([identityKey, ++generation]),
    api: createConnectorAccountUsageApi(client, isCurrent),
    isCurrent,
  };
  cached = { client, identityKey, scope };
  return scope;
}

/** Lets the agents of the connected device use one account. */
export async function allowAccountOnDevice(connectionId: string): Promise<void> {
  const scope = captureUsageScope(getCurrentLocalServerClient() ?? undefined, currentConnectorIdentityKey());
  if (!scope) throw new Error("no device is connected");
  await setConnectorAccountEnabled(scope, connectionId, true);
}

/** For code that is no screen. Undefined while nothing is known: then the account alone decides. */
export function currentConnectorAccountUsageView(): ConnectorAccountUsageView | undefined {
  const { scopeKey, status, accounts } = getState();
  const isOurs = cached?.scope.key === scopeKey && cached?.scope.isCurrent();
  return isOurs && status !== "idle" ? { status, accounts } : undefined;
}
