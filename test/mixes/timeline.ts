import { playMix } from "../timeline/mix.ts";
import type { Mix } from "./run.ts";

/** Conversations in which live frames and history meet in every order. */
export const mix: Mix = {
  times: 20_000,
  play: (seed, print) =>
    playMix(
      seed,
      print &&
        ((step, messages) => {
          const rows = messages.flatMap(({ turnId, activities = [] }) =>
            activities.map(
              (row) => `${turnId}/${row.itemId}${row.visible === false ? " hidden" : ""} @${row.lastFanoutSeq}`,
            ),
          );
          print(`${step.padEnd(24)} ${rows.slice(-6).join(", ")}`);
        }),
    ),
};
