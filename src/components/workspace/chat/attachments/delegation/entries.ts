import type { DelegationEntry } from "#src/services/local-server/domains/delegations.ts";
import { MAX_DELEGATION_TASKS } from "#src/utils/chat/converters/delegation.ts";
import type { DelegationState } from "#src/stores/chat/delegation-state.ts";

/** Which row of the device's list a batch on screen is. Older devices don't say to which turn a row belongs. */

const MAX_DELEGATION_ID_CHARS = 160;
const MAX_CLOCK_DISTANCE_MS = 10_000;

type Projection = Pick<DelegationState, "turnId" | "updatedAt" | "tasks">;

/** The turn of a row that names none, when it can only be the one on screen. */
export function inferUnscopedDelegationTurnId(
  entry: DelegationEntry,
  entries: readonly DelegationEntry[],
  projection: Projection | undefined,
): string | undefined {
  if (entry.turn_id) return entry.turn_id;
  const { turnId, updatedAt, tasks } = projection ?? {};
  if (!turnId || entries.length !== 1 || entry.tasks.length === 0) return undefined;
  if (entry.updated_at === undefined || updatedAt === undefined) return undefined;
  if (Math.abs(entry.updated_at - updatedAt) > MAX_CLOCK_DISTANCE_MS) return undefined;
  return entry.tasks.every(({ index, goal }) => goal && tasks?.get(index)?.goal === goal) ? turnId : undefined;
}

/** The row whose log is to be read: the turn's own, else the likeliest. Of several the newest is meant. */
export function pickDelegationEntry(
  entries: readonly DelegationEntry[],
  sessionId: string,
  turnId: string | undefined,
  taskIndex: number,
): DelegationEntry | undefined {
  const own = entries
    .filter(({ session_id }) => session_id === sessionId)
    .toSorted((one, other) => (other.updated_at ?? 0) - (one.updated_at ?? 0));
  return (
    (turnId ? own.find(({ turn_id }) => turn_id === turnId) : undefined) ??
    own.find(({ tasks }) => tasks.some(({ index }) => index === taskIndex)) ??
    own[0]
  );
}

/** The row that may be cancelled: the only one that it can be, or none. */
export function pickDelegationEntryForCancellation(
  entries: readonly DelegationEntry[],
  sessionId: string,
  { turnId, tasks }: Projection,
): DelegationEntry | undefined {
  const own = entries
    .slice(0, MAX_DELEGATION_TASKS)
    .map((entry) => ({ ...entry, delegation_id: entry.delegation_id.trim() }))
    .filter(
      ({ session_id, delegation_id }) =>
        session_id === sessionId && delegation_id && delegation_id.length <= MAX_DELEGATION_ID_CHARS,
    );
  const ofTurn = turnId ? own.filter(({ turn_id }) => turn_id === turnId) : [];
  if (ofTurn.length > 0) return only(ofTurn);
  const candidates = turnId ? own.filter(({ turn_id }) => !turn_id) : own;
  if (candidates.length === 1) return candidates[0];

  const named = [...tasks.values()].filter(({ goal }) => goal);
  if (named.length === 0) return undefined;
  return only(
    candidates.filter((entry) => {
      const goals = new Map(entry.tasks.slice(0, MAX_DELEGATION_TASKS).map(({ index, goal }) => [index, goal]));
      return named.every(({ taskIndex, goal }) => goals.get(taskIndex) === goal);
    }),
  );
}

const only = <T>(all: readonly T[]): T | undefined => (all.length === 1 ? all[0] : undefined);
