import { Holds } from "./holds.ts";
import { Journal } from "./journal.ts";

/** What all parts of the simulated home share. */
export type World = {
  /** Milliseconds since 1970. */
  now: () => number;
  journal: Journal;
  holds: Holds;
};

export const newWorld = (now: () => number = Date.now): World => ({ now, journal: new Journal(), holds: new Holds() });
