import { randomFrom } from "#shared/random.ts";
import { endings, playEndings } from "../meetings/play-endings.ts";
import type { Mix } from "./run.ts";

const RECORDINGS = 5;

/** Meetings are recorded in the running application, whose pages, browser, host or user end in the midst of it. */
export const mix: Mix = {
  times: 10,
  play: (seed, print) => {
    const random = randomFrom(seed);
    const played = Array.from({ length: RECORDINGS }, () => ({
      ending: endings[random(endings.length)] ?? "finish",
      seconds: 1 + random(4),
    }));
    return playEndings(played, print);
  },
};
