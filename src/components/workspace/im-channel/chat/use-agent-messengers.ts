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
import { channelKindsMatch } from "#src/utils/im-channel/platforms.ts";
import { messagingStatus } from "#src/utils/im-channel/presentation.ts";

const POLL_MS = 15_000;

/** On which of these messengers an agent answers, and where its set-up isn't finished yet. */
export function useAgentMessengers(agentId: string | undefined, targets: readonly string[], isWaiting: boolean) {
  const isConnected = useConnectionStore(selectIsConnected);
  // The lists are made of all of these.
  useWorkspaceStore();
  useIMChannelStore();
  const key = imInteractionKey();
  useEffect(() => {
    if (!key || !isConnected) return undefined;
    const look = () => void loadIMChannels().catch(() => {});
    return whileSeen(look, { atOnce: true, everyMs: isWaiting ? POLL_MS : 0 });
  }, [key, isConnected, isWaiting]);

  const own = currentIMLists()?.connected.filter((row) => row.agentId === agentId) ?? [];
  const statesOf = (target: string) =>
    own
      .filter(({ platform, channel }) =>
        [platform.id, channel?.kind ?? ""].some((kind) => channelKindsMatch(kind, target)),
      )
      .map((row) => messagingStatus(row).state);
  const connected = new Set(targets.filter((target) => statesOf(target).includes("active")));
  const inState = (...states: string[]) =>
    new Set(targets.filter((target) => !connected.has(target) && statesOf(target).some((one) => states.includes(one))));
  return { connected, begun: inState("pending", "waiting", "notSetUp"), pairing: inState("waiting") };
}
