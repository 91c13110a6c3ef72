import { useEffect } from "react";
import { Scope } from "#shared/scope.ts";
import { whileSeen } from "#src/services/page/on-return.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import {
  currentIMLists,
  imInteractionKey,
  loadIMChannels,
  useIMChannelStore,
} from "#src/stores/im-channel/channels.ts";
import { watchDisconnects } from "#src/stores/im-channel/disconnects.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";

const POLL_MS = 15_000;

/** The channels of the connected device, as long as somebody looks. A page that nobody sees asks nothing. */
export function useIMChannels(wantedAgentId?: string) {
  const isConnected = useConnectionStore(selectIsConnected);
  // The lists are made of the agents, too.
  useWorkspaceStore();
  const known = useIMChannelStore();
  const key = imInteractionKey();
  useEffect(() => {
    if (!key || !isConnected) return undefined;
    const scope = new Scope();
    // What went wrong stands in the store.
    scope.add(whileSeen(() => void loadIMChannels().catch(() => {}), { atOnce: true, everyMs: POLL_MS }));
    scope.add(watchDisconnects());
    return () => scope.end();
  }, [key, isConnected]);

  const isOwn = known.key === key;
  return {
    key,
    lists: currentIMLists(wantedAgentId),
    failure: isOwn ? known.failure : undefined,
    isForbidden: isOwn && known.isForbidden,
    isConnected,
  };
}
