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
import { channelKindsMatch, getPlatformConfigOrUnknown } from "#src/utils/im-channel/platforms.ts";
import { messagingStatus } from "#src/utils/im-channel/presentation.ts";
import { decideSetup } from "#src/utils/im-channel/set-up-decision.ts";

const POLL_MS = 15_000;

/** On which of these messengers an agent answers, where its set-up isn't finished yet, and why it can't on others. */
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

  const lists = currentIMLists(agentId);
  const own = lists?.connected.filter((row) => row.agentId === agentId) ?? [];
  const statesOf = (target: string) =>
    own
      .filter(({ platform, channel }) =>
        [platform.id, channel?.kind ?? ""].some((kind) => channelKindsMatch(kind, target)),
      )
      .map((row) => messagingStatus(row).state);
  const connected = new Set(targets.filter((target) => statesOf(target).includes("active")));
  const inState = (...states: string[]) =>
    new Set(targets.filter((target) => !connected.has(target) && statesOf(target).some((one) => states.includes(one))));
  const refusalOf = (target: string) => {
    const decision = lists && decideSetup(lists, getPlatformConfigOrUnknown(target), true);
    return decision?.kind === "refused" ? [[target, decision.reason] as const] : [];
  };
  const refusals = new Map(targets.flatMap(refusalOf));
  return { connected, begun: inState("pending", "waiting", "notSetUp"), pairing: inState("waiting"), refusals };
}
