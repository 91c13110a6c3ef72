import { type Clock, newClock } from "./clock.ts";
import { Faults, type LostAnswer } from "./http/faults.ts";
import { Holds } from "./holds.ts";
import { answersInOtherForms, knowsOnlyConfirmed } from "./other-forms.ts";
import type { Incoming, Reply } from "./http/serve.ts";
import { Journal } from "./journal.ts";

/** What all parts of the simulated home share. Their timers go through its clock. */
export type World = Clock & {
  journal: Journal;
  holds: Holds;
  /** Requests that lose their connection, whichever part of the home they reach: before they run, or with the answer. */
  cuts: Faults<"reset" | LostAnswer>;
  /** Its clouds and devices answer as those of another age do, wherever clients have to take that, too. */
  otherForms: boolean;
  /** They answer "not found" wherever this client has only guessed an address. */
  knowsOnlyConfirmed: boolean;
  /** Changes what they answer, as services do that are older, newer or broken. */
  retold?: (asked: Pick<Incoming, "method" | "path">, reply: Reply) => Reply | "cut";
  /** What they answer instead of doing what they are asked for. */
  refuses?: (asked: Pick<Incoming, "method" | "path" | "body">) => Reply | undefined;
};

export const newWorld = (now: () => number = Date.now): World => ({
  ...newClock(now),
  journal: new Journal(),
  holds: new Holds(),
  cuts: new Faults(),
  otherForms: answersInOtherForms(),
  knowsOnlyConfirmed: knowsOnlyConfirmed(),
});
