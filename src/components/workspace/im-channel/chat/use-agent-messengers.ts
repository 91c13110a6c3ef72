import { channelKindsMatch } from "#src/utils/im-channel/kinds.ts";
import { getPlatformConfigOrUnknown } from "#src/utils/im-channel/platforms.ts";
import { messagingStatus } from "#src/utils/im-channel/presentation.ts";
import { decideSetup } from "#src/utils/im-channel/set-up-decision.ts";
import { useMessengerLists } from "../use-messenger-lists.ts";

const POLL_MS = 15_000;

/** On which of these messengers an agent answers, where its set-up isn't finished yet, and why it can't on others. */
export function useAgentMessengers(agentId: string | undefined, targets: readonly string[], isWaiting: boolean) {
  const { lists } = useMessengerLists(agentId, isWaiting ? POLL_MS : 0);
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
