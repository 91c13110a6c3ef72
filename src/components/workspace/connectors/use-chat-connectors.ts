import { useEffect, useEffectEvent, useMemo, useRef, useSyncExternalStore } from "react";
import { useConnectorAccountUsage } from "#src/components/profile/connectors/use-account-usage.ts";
import { connectorFreshnessStore } from "#src/services/connectors/freshness/store.ts";
import { connectorsOfChat } from "#src/services/connectors/policies/agent-rows.ts";
import { type ChatConnectorAccountRow, isDeviceLocal } from "#src/services/connectors/policies/chat-rows.ts";
import { onFocus } from "#src/services/page/on-return.ts";
import { chooseConnectors, connectorChoiceKey, refreshConnectorChoice } from "#src/stores/chat/connectors/choice.ts";
import { restoreDraftChoice } from "#src/stores/chat/connectors/new-chat.ts";
import { overrideOf } from "#src/stores/chat/connectors/selection.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import { currentConnectorIdentityKey } from "#src/stores/connectors/identity.ts";
import { refreshAgentConnectorPolicies } from "#src/stores/connectors/agent-policy.ts";
import { knownAgentConnectorSources, loadChatConnectorAccountSources } from "#src/stores/connectors/sources.ts";

const overrideFor = ({ targetKind, targetId }: ChatConnectorAccountRow, enabled: boolean) =>
  overrideOf({ target_kind: targetKind, target_id: targetId, enabled });

/** The connectors that a chat may use, and the user's choice among them. */
export function useChatConnectors(agentId: string, conversationId: string | null) {
  const version = useSyncExternalStore(connectorFreshnessStore.subscribe, connectorFreshnessStore.getVersion);
  const identityKey = currentConnectorIdentityKey();
  useEffect(() => {
    if (!identityKey) return undefined;
    const refresh = (anew: boolean) => {
      void loadChatConnectorAccountSources(anew);
      if (agentId) void refreshAgentConnectorPolicies(agentId);
    };
    refresh(false);
    // Accounts come and go elsewhere, too, and agents lose their rights.
    return onFocus(() => refresh(true));
  }, [identityKey, agentId]);
  const sources = useMemo(
    () => (version >= 0 ? knownAgentConnectorSources(agentId) : knownAgentConnectorSources(agentId)),
    [version, agentId],
  );
  const accountIds = sources.providers.flatMap(({ connections }) => connections.map(({ id }) => id)).join(" ");
  const usage = useConnectorAccountUsage(accountIds);
  const { status, accounts } = usage;
  const key = connectorChoiceKey(agentId, conversationId);
  const choice = useChatStore(({ connectorOverridesByConv }) => connectorOverridesByConv[key]);
  const { rows, inTheWay, given } = useMemo(() => {
    return connectorsOfChat(sources, status === "idle" ? undefined : { status, accounts }, choice);
  }, [sources, status, accounts, choice]);
  const isConnected = useConnectionStore(selectIsConnected);
  const loading = useRef<Promise<unknown>>(undefined);
  const load = (agent: string, conversation: string | null, isReachable: boolean) => {
    loading.current = undefined;
    if (conversation === null) return restoreDraftChoice(agent);
    if (!isReachable) return;
    loading.current = refreshConnectorChoice(agent, conversation);
    loading.current.catch((error: unknown) => {
      console.warn("[chat] the conversation's connectors couldn't be read:", error);
    });
  };
  const whenShown = useEffectEvent(load);
  useEffect(() => whenShown(agentId, conversationId, isConnected), [agentId, conversationId, isConnected]);

  const { catalog, custom } = sources;
  /** What may be out of date isn't decided upon. */
  const isCertain = ({ targetKind }: ChatConnectorAccountRow) =>
    (targetKind === "app" ? catalog : custom)?.status === "fresh";
  return {
    rows,
    inTheWay,
    given,
    choice,
    isOn: ({ id }: ChatConnectorAccountRow) => !inTheWay.has(id),
    isCertain,
    hasData: catalog?.data !== undefined,
    hasFailed: [catalog, custom].some((one) => one?.status === "failed" || one?.status === "stale"),
    retry: () => void loadChatConnectorAccountSources(true),
    toggle: async (row: ChatConnectorAccountRow, enabled: boolean) => {
      if (!isCertain(row)) return;
      // What the device keeps may not be here yet, and would be overwritten.
      const read = () => (conversationId === null ? undefined : refreshConnectorChoice(agentId, conversationId));
      await (loading.current?.catch(read) ?? read());
      // From the first choice on only what is listed is on, so everything that was on until now is listed.
      const all =
        useChatStore.getState().connectorOverridesByConv[key] ??
        rows.filter((one) => one.enabled && !isDeviceLocal(one.provider)).map((one) => overrideFor(one, true));
      const others = all.filter(({ provider }) => provider !== row.providerId);
      await chooseConnectors(agentId, conversationId, [...others, overrideFor(row, enabled)]);
    },
  };
}
export type ChatConnectors = ReturnType<typeof useChatConnectors>;
