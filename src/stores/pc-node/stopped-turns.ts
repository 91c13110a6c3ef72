import { BoundedMap } from "#shared/bounded-map.ts";
import { useDelegationStateStore } from "../chat/delegation-state.ts";
import { useTurnStateStore } from "../chat/turn-state.ts";
import { getTurnIdForConv } from "../chat/turns.ts";

/** What a device has sent before it heard of a stop has arrived by then. */
const LATEST_MS = 60_000;

type Stop = { /** Whose turn it was. */ root: string; turnId: string; at: number };
const stops = new BoundedMap<string, Stop>(256);

/** The sessions in which a stopped turn has worked: its own, and those of the agents to whom it gave tasks. */
export function noteStoppedTurn(root: string, turnId: string): string[] {
  const delegated = useDelegationStateStore.getState().delegationsBySession.get(root);
  const children = [...(delegated?.tasks.values() ?? [])].flatMap(({ childSessionId }) => childSessionId ?? []);
  const sessions = [root, ...children];
  for (const session of sessions) stops.set(session, { root, turnId, at: performance.now() });
  return sessions;
}

/** Whether a command of this session still comes from a turn that was stopped. */
export function isOfStoppedTurn(session: string): boolean {
  const stop = stops.get(session);
  if (!stop || performance.now() - stop.at > LATEST_MS) return false;
  const { turnIdToSession } = useTurnStateStore.getState();
  const running = [...turnIdToSession].filter(([, of]) => of === stop.root).map(([turnId]) => turnId);
  return [getTurnIdForConv(stop.root), ...running].every((turnId) => !turnId || turnId === stop.turnId);
}
