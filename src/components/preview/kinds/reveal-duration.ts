const PATIENCE_MS = 10_000;
const EVENTS = ["durationchange", "timeupdate", "seeked"] as const;

/**
 * A recording that a browser made doesn't say how long it is, and its player would show it as at its end from the
 * start. Going to the end once finds it out. `onSettled` is called when the player stands where it was again. The
 * result ends the search without moving the player; undefined when there is nothing to search.
 */
export function revealUnknownDuration(media: HTMLMediaElement, onSettled: () => void): (() => void) | undefined {
  if (media.duration !== Infinity) return undefined;
  const { currentTime: place } = media;
  const plays = media.autoplay || !media.paused;
  const end = () => {
    clearTimeout(timer);
    for (const event of EVENTS) media.removeEventListener(event, look);
  };
  const finish = () => {
    end();
    media.currentTime = place;
    if (plays) media.play().catch(() => {});
    onSettled();
  };
  const look = () => Number.isFinite(media.duration) && finish();
  const timer = setTimeout(finish, PATIENCE_MS);
  for (const event of EVENTS) media.addEventListener(event, look);
  media.pause();
  media.currentTime = Number.MAX_SAFE_INTEGER;
  return end;
}
