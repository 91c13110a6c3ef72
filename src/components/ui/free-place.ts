import { Scope } from "#shared/scope.ts";

/** What is pressed, written into, or tells where one is. */
const USED =
  "a[href], button, input, textarea, select, label, h1, h2, [contenteditable=true], [role=button], [role=tab], [role=row], [role=option], [role=slider]";
/** As large as a notice of one or two lines. */
const [WIDTH, HEIGHT] = [360, 64];
const [FIRST, STEP] = [24, 32];

/** How far below the upper edge, in the middle of the window, a notice covers nothing that is used; else the least. */
export function freeTop(): number {
  const middle = innerWidth / 2;
  const isUsed = (x: number, y: number) => document.elementFromPoint(x, y)?.closest(USED) !== null;
  const coveredAt = (top: number) =>
    [0.02, 0.25, 0.5, 0.75, 0.98].flatMap((x) =>
      [0, 0.5, 1].filter((y) => isUsed(middle + (x - 0.5) * WIDTH, top + y * HEIGHT)),
    ).length;
  let best = { top: FIRST, covered: Infinity };
  for (let top = FIRST; top + HEIGHT < innerHeight && best.covered > 0; top += STEP) {
    const covered = coveredAt(top);
    if (covered < best.covered) best = { top, covered };
  }
  return best.top;
}

/** So long after the last letter, or the last place over which something was held, somebody is still at it. */
const BUSY_MS = 600;
const LOOK_MS = 100;
const LONGEST_MS = 8000;

let busyAt = -Infinity;
const waiting: (() => void)[] = [];

/** Knows whether the user is writing or dragging something. The result ends that. */
export function followHands(): () => void {
  const life = new Scope();
  const listen = (name: string, listener: (event: Event) => void) => {
    window.addEventListener(name, listener, true);
    life.add(() => window.removeEventListener(name, listener, true));
  };
  const isDone = () => {
    busyAt = -Infinity;
  };
  // A file that is dragged out of the window again tells no end of it.
  for (const name of ["input", "dragover"]) listen(name, () => (busyAt = performance.now()));
  for (const name of ["pointerdown", "pointerup", "drop", "dragend", "blur"]) listen(name, isDone);
  // Whoever ends with Enter waits for what comes of it.
  listen("keydown", (event) => (event as KeyboardEvent).key === "Enter" && isDone());
  life.add(isDone);
  return () => life.end();
}

function showWaiting(since: number): void {
  const now = performance.now();
  const isBusy = now - busyAt < BUSY_MS;
  if (isBusy && now - since < LONGEST_MS) setTimeout(() => showWaiting(since), LOOK_MS);
  else for (const show of waiting.splice(0)) show();
}

/** Shows notices, and changes them, in their order, as soon as nobody is in the middle of something. */
export function whenHandsRest(show: () => void): void {
  waiting.push(show);
  if (waiting.length === 1) showWaiting(performance.now());
}
