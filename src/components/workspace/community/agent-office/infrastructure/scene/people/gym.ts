import type { TownInteractionSlot } from "../../../application/projection.ts";

/** Everybody exercises at a pace of their own: neighbours in step would look like a drill. By seat, against the clip. */
export const gymPaces = (slots: readonly TownInteractionSlot[]): ReadonlyMap<string, number> =>
  new Map(
    slots
      .filter(({ capability }) => /^equipment\.|^surface\.exercise-mat$/.test(capability))
      .map(({ id }, index) => [id, 0.9 + 0.07 * (index % 4)]),
  );
