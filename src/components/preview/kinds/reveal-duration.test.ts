import { expect, test } from "vitest";
import { revealUnknownDuration } from "./reveal-duration.ts";

/** A player as far as the search knows it. */
function player(duration: number, paused: boolean) {
  const heard = new EventTarget();
  const moves: number[] = [];
  const media = Object.assign(heard, {
    duration,
    paused,
    autoplay: false,
    pause: () => void (media.paused = true),
    play: async () => void (media.paused = false),
  });
  Object.defineProperty(media, "currentTime", {
    get: () => 4,
    set(time: number) {
      moves.push(time);
    },
  });
  return { media, moves };
}

test("a recording without a duration gets one and stands where it stood; others are never moved", () => {
  const { media, moves } = player(Infinity, false);
  let settled = 0;
  const search = (given: object) => revealUnknownDuration(given as HTMLMediaElement, () => settled++);
  expect(search(media)).toBeDefined();
  media.dispatchEvent(new Event("timeupdate"));
  expect([media.paused, settled]).toEqual([true, 0]);
  media.duration = 9;
  media.dispatchEvent(new Event("durationchange"));
  media.dispatchEvent(new Event("durationchange"));
  expect([moves, media.paused, settled]).toEqual([[Number.MAX_SAFE_INTEGER, 4], false, 1]);

  const known = player(9, true);
  expect([search(known.media), known.moves]).toEqual([undefined, []]);

  const left = player(Infinity, true);
  search(left.media)?.();
  left.media.duration = 9;
  left.media.dispatchEvent(new Event("durationchange"));
  expect([left.moves, settled]).toEqual([[Number.MAX_SAFE_INTEGER], 1]);
});
