import type { TownMovementIntent } from "../../../activities/movement.ts";
import { byText } from "../../../domain/stable-unit.ts";

/** As long as the clip of a shot. */
export const SHOT_SECONDS = 6;

/** Who stands at a billiards table and watches the others play: one shot goes round after the other. */
export function waitingPlayers(plans: ReadonlyMap<string, TownMovementIntent>, seconds: number): ReadonlySet<string> {
  const players = [...plans].filter(
    ([, { activity, phase, interactionSlotId }]) =>
      activity === "billiards" && phase === "performing" && interactionSlotId !== undefined,
  );
  const tables = Map.groupBy(players, ([, { interactionSlotId: slot }]) => slot!.slice(0, slot!.lastIndexOf(":")));
  return new Set(
    [...tables.values()].flatMap((at) => {
      const ids = at.map(([id]) => id).toSorted(byText);
      const turn = Math.floor(seconds / SHOT_SECONDS) % ids.length;
      return ids.filter((_, index) => index !== turn);
    }),
  );
}
