import { PAGE_ORIGIN } from "#shared/own-schemes.ts";
import { Holds } from "./holds.ts";
import { Journal } from "./journal.ts";

/** What all parts of the simulated home share. */
export type World = {
  /** Milliseconds since 1970. */
  now: () => number;
  journal: Journal;
  holds: Holds;
  /** The origins of the home's own pages. No others may use it. */
  pages: Set<string>;
};

/** A test may run in a page itself. */
const pageOfTest = (globalThis as { location?: { origin: string } }).location;

export const newWorld = (now: () => number = Date.now): World => ({
  now,
  journal: new Journal(),
  holds: new Holds(),
  pages: new Set([PAGE_ORIGIN, ...(pageOfTest ? [pageOfTest.origin] : [])]),
});
