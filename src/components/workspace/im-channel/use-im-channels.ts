import { useEffect } from "react";
import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";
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
    const look = () => {
      // What went wrong stands in the store.
      if (!document.hidden) loadIMChannels().catch(() => {});
    };
    look();
    const scope = new Scope();
    listen(scope, document, "visibilitychange", look);
    const timer = setInterval(look, POLL_MS);
    scope.add(() => clearInterval(timer));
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
