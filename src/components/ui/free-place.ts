import { Scope } from "#shared/scope.ts";
import { runClock } from "#src/utils/clock.ts";

/** What is pressed, written into, or tells where one is. */
const USED =
  "a[href], button, input, textarea, select, label, h1, h2, h3, [contenteditable=true], [role=button], [role=tab], [role=row], [role=option], [role=slider], [role=img]";
/** Rows can be scrolled away from below a notice, but not the way through a page. */
const BAR = "header, [role=tablist]";
/** As large as a notice of one or two lines. */
const [WIDTH, HEIGHT] = [400, 64];
const [FIRST, STEP] = [24, 32];

const NOTICES = "[data-sonner-toaster]";

/** What it costs to cover a point: most where something is used, a little where something can be read or seen. */
function costAt(x: number, y: number): number {
  const below = document.elementsFromPoint(x, y).find((element) => !element.closest(NOTICES));
  if (!below) return 0;
  const hasWords = [...below.childNodes].some((child) => child.nodeType === Node.TEXT_NODE && child.nodeValue?.trim());
  const isUsed = below.closest(USED) !== null;
  // No amount of text outweighs one button, nor any amount of rows one tab.
  if ((isUsed || hasWords) && below.closest(BAR)) return 10_000;
  if (isUsed) return 100;
  return hasWords || below.closest("img, svg, canvas, video, iframe") ? 1 : 0;
}

/** So near to each other that no button is between two of them, and no line. */
const ACROSS = Array.from({ length: 15 }, (_, at) => at / 14);
const DOWN = [0, 0.25, 0.5, 0.75, 1];

/** The same of a notice in the middle of the window. */
const coveredAt = (top: number, height: number): number =>
  ACROSS.flatMap((x) => DOWN.map((y) => costAt(innerWidth / 2 + (x - 0.5) * WIDTH, top + y * height))).reduce(
    (sum, cost) => sum + cost,
    0,
  );

/** How far below the upper edge a notice covers nothing; else the least, as far down as that is. */
export function freeTop(height = HEIGHT): number {
  let best = { top: FIRST, covered: Infinity };
  for (let top = FIRST; top + height < innerHeight && best.covered > 0; top += STEP) {
    const covered = coveredAt(top, height);
    if (covered <= best.covered) best = { top, covered };
  }
  return best.top;
}

const AGAIN_MS = 400;
/** So often it is looked again after a press, and once something else asks for the user: what is on it comes a little later. */
const LOOKS = 6;
/** Who scrolls or hears an answer is looked after at every so many looks, and once nothing has moved for a while. */
const SELDOM = 8;
const STILL_MS = 1000;
/** What the user has to read and answer. */
const ASKS = "[role=dialog],[role=alertdialog],[data-agrees]";

/**
 * Calls `move` while notices are shown and cover what is below them: at once for another page, a question or a further
 * notice, later for what comes by and by. They stay where they are while somebody points at them or scrolls. The result ends
 * that.
 */
export function makeRoom(move: (top: number) => void): () => void {
  const life = new Scope();
  const listen = (name: string, listener: () => void) => {
    window.addEventListener(name, listener, true);
    life.add(() => window.removeEventListener(name, listener, true));
  };
  let seen = "";
  let [looks, ticks, movedAt] = [0, 0, -Infinity];
  const lookAgain = () => void (looks = LOOKS);
  listen("click", lookAgain);
  listen("scroll", () => (movedAt = performance.now()));
  const look = () => {
    const list = document.querySelector(NOTICES);
    const place = `${location.href} ${innerHeight} ${document.querySelectorAll(ASKS).length} ${list?.childElementCount}`;
    if (place !== seen) lookAgain();
    seen = place;
    const isNew = looks-- > 0;
    const isStill = performance.now() - movedAt > STILL_MS;
    // The list outlives its last notice by a moment.
    if (
      !list?.firstElementChild ||
      list.matches(":hover, :focus-within") ||
      !(isNew || (isStill && ticks++ % SELDOM === 0))
    )
      return;
    const boxes = [...list.children].map((notice) => notice.getBoundingClientRect());
    const top = Math.min(...boxes.map((box) => box.top));
    const height = Math.max(...boxes.map((box) => box.bottom)) - top;
    const best = freeTop(height);
    const [now, then] = [coveredAt(top, height), coveredAt(best, height)];
    // Without news it isn't worth a move to cover a little less.
    if (isNew ? then < now : (then === 0 && now > 0) || (then < 100 && now >= 100)) move(best);
  };
  life.add(runClock(AGAIN_MS, look));
  return () => life.end();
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
