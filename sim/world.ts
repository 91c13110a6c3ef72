import { Faults } from "./http/faults.ts";
import { Holds } from "./holds.ts";
import { Journal } from "./journal.ts";

/** What all parts of the simulated home share. */
export type World = {
  /** Milliseconds since 1970. */
  now: () => number;
  journal: Journal;
  holds: Holds;
  /** Requests that lose their connection, whichever part of the home they reach: before they run, or with the answer. */
  cuts: Faults<"reset" | "lost-answer">;
};

export const newWorld = (now: () => number = Date.now): World => ({
  now,
  journal: new Journal(),
  holds: new Holds(),
  cuts: new Faults(),
});
