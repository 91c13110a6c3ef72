import { Listeners } from "#shared/listeners.ts";

/** How often the page wakes, unless something is looked up more often. */
const BEAT_MS = 5000;
/** Who has touched nothing for so long has probably left the computer. */
const AWAY_AFTER_MS = 120_000;
/** So many times rarer is everything that is looked up while nobody is there. */
const AWAY_PACE = 4;
const TOUCHES = ["pointermove", "pointerdown", "wheel", "keydown", "focus", "visibilitychange"] as const;

type Look = { everyMs: number; look: () => void; at: number };

const looks = new Set<Look>();
/** Hear whether the user has left the page alone. */
export const leaving = new Listeners<[isAway: boolean]>();
let timer: ReturnType<typeof setInterval> | undefined;
let touchedAt = 0;
let pace = 1;
let beatMs = BEAT_MS;

/** Whether the page is shown to somebody: it has the focus, and was touched lately. */
export const isLookedAt = (): boolean => !document.hidden && document.hasFocus() && pace === 1;

/** Looks up what is due. Half a beat early is in time, so that what is asked equally often is asked together. */
function beat(): void {
  const now = performance.now();
  const isAway = document.hidden || now - touchedAt >= AWAY_AFTER_MS;
  if (isAway !== pace > 1) setPace(isAway ? AWAY_PACE : 1);
  for (const one of looks) {
    if (now - one.at < (one.everyMs - beatMs / 2) * pace) continue;
    one.at = now;
    one.look();
  }
}

function setPace(next: number): void {
  pace = next;
  leaving.tell(next > 1);
  beatMs = Math.min(BEAT_MS, ...Array.from(looks, ({ everyMs }) => everyMs));
  clearInterval(timer);
  timer = setInterval(beat, beatMs * pace);
}

/** Somebody is there. Whoever has been away sees at once what is new. */
function onTouch(): void {
  touchedAt = performance.now();
  if (pace > 1 && !document.hidden) beat();
}

function listenToUser(): () => void {
  const options = { capture: true, passive: true };
  for (const event of TOUCHES) window.addEventListener(event, onTouch, options);
  return () => TOUCHES.forEach((event) => window.removeEventListener(event, onTouch, options));
}
let ignoreUser = (): void => {};

/**
 * Looks something up again and again, from one interval after this on. All that a page looks up has one clock: an idle
 * page wakes once for all of it, and more rarely while nobody is there. The result ends it.
 */
export function again(everyMs: number, look: () => void): () => void {
  if (!looks.size) {
    touchedAt = performance.now();
    ignoreUser = listenToUser();
  }
  const isFirst = !looks.size;
  const own = { everyMs, look, at: performance.now() };
  looks.add(own);
  if (isFirst) setPace(1);
  else if (everyMs < beatMs) setPace(pace);
  return () => {
    if (!looks.delete(own)) return;
    if (looks.size) {
      if (everyMs === beatMs && everyMs < BEAT_MS) setPace(pace);
      return;
    }
    clearInterval(timer);
    ignoreUser();
    // Nobody would notice any more that the user is back.
    pace = 1;
  };
}
