import { useEffect } from "react";
import { whileSeen } from "#src/services/page/on-return.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import {
  currentIMLists,
  imInteractionKey,
  loadIMChannels,
  useIMChannelStore,
} from "#src/stores/im-channel/channels.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";

/** On which messengers an agent answers, and on which it could. A page that nobody sees asks nothing. */
export function useMessengerLists(agentId: string | undefined, everyMs = 0) {
  const isConnected = useConnectionStore(selectIsConnected);
  // The lists are made of the agents, too.
  useWorkspaceStore();
  const { key: knownKey, failure, isForbidden } = useIMChannelStore();
  const key = imInteractionKey();
  useEffect(() => {
    if (!key || !isConnected) return undefined;
    // What went wrong stands in the store.
    return whileSeen(() => void loadIMChannels().catch(() => {}), { atOnce: true, everyMs });
  }, [key, isConnected, everyMs]);
  const isOwn = knownKey === key;
  return {
    key,
    isConnected,
    lists: currentIMLists(agentId),
    failure: isOwn ? failure : undefined,
    isForbidden: isOwn && isForbidden,
  };
}
