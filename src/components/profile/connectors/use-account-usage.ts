import { useEffect, useEffectEvent } from "react";
import { onFocus } from "#src/services/page/on-return.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { currentConnectorIdentityKey } from "#src/stores/connectors/identity.ts";
import {
  captureUsageScope,
  clearConnectorAccountUsage,
  loadConnectorAccountUsage,
  setConnectorAccountEnabled,
  useConnectorAccountUsageStore,
} from "#src/stores/connectors/usage.ts";

const NOTHING: Omit<ReturnType<typeof useConnectorAccountUsageStore.getState>, "scopeKey"> = {
  status: "idle",
  accounts: {},
  pending: {},
  errors: {},
};

/** Which of these accounts the agents of the connected device may use, as far as the device has told. */
export function useConnectorAccountUsage(accountIds: string) {
  const client = useLocalServerClient();
  const scope = captureUsageScope(client, currentConnectorIdentityKey());
  const state = useConnectorAccountUsageStore();
  const key = scope?.key;
  const look = useEffectEvent((_scope: string | undefined, _accounts: string) => {
    if (scope) void loadConnectorAccountUsage(scope);
    else clearConnectorAccountUsage();
  });
  useEffect(() => {
    const refresh = () => look(key, accountIds);
    refresh();
    return onFocus(refresh);
  }, [key, accountIds]);
  const { status, accounts, pending, errors } = scope?.isCurrent() && state.scopeKey === key ? state : NOTHING;
  return {
    isDeviceAway: !scope,
    status,
    accounts,
    pending,
    errors,
    refresh: () => scope && void loadConnectorAccountUsage(scope),
    /** A failure stands with the account. */
    setEnabled: (connectionId: string, enabled: boolean) =>
      void (scope && setConnectorAccountEnabled(scope, connectionId, enabled).catch(() => {})),
  };
}
export type AccountUsage = ReturnType<typeof useConnectorAccountUsage>;
