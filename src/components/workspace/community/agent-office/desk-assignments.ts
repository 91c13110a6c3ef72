import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { reconcileTownAgentDeskAssignments } from "./activities/planner.ts";
import { isDeskIndex } from "./domain/personalities.ts";

export const MAX_PERSISTED_DESK_ASSIGNMENTS = 200;

/** Who sits where, as it was kept. What can't be read is as good as nothing. */
export function readOfficeDeskAssignments(): Map<string, number> {
  const stored = storage.getObject(STORAGE_KEYS.agentOfficeDesks);
  const entries = Array.isArray(stored) ? stored.slice(0, MAX_PERSISTED_DESK_ASSIGNMENTS) : [];
  return new Map(
    entries.filter(
      (entry: unknown): entry is [string, number] =>
        Array.isArray(entry) && typeof entry[0] === "string" && isDeskIndex(entry[1]),
    ),
  );
}

export const writeOfficeDeskAssignments = (desks: ReadonlyMap<string, number>): boolean =>
  storage.keep(STORAGE_KEYS.agentOfficeDesks, [...desks].slice(0, MAX_PERSISTED_DESK_ASSIGNMENTS));

export const reconcileOfficeDeskAssignments = (
  agentIds: readonly string[],
  previous: ReadonlyMap<string, number>,
): Map<string, number> =>
  reconcileTownAgentDeskAssignments(
    agentIds.map((id) => {
      const deskIndex = previous.get(id);
      return { id, ...(deskIndex === undefined ? {} : { deskIndex }) };
    }),
  );

/** Everybody keeps their desk, also over a restart. */
export class OfficeDeskAssignmentRegistry {
  #desks: ReadonlyMap<string, number>;
  constructor(desks: ReadonlyMap<string, number>) {
    this.#desks = desks;
  }
  reconcile(agentIds: readonly string[]): ReadonlyMap<string, number> {
    return (this.#desks = reconcileOfficeDeskAssignments(agentIds, this.#desks));
  }
}
