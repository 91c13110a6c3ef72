import { Scope } from "#shared/scope.ts";
import { runClock } from "#src/utils/clock.ts";

/** What is pressed, written into, or tells where one is. */
const USED =
  "a[href], button, input, textarea, select, label, h1, h2, h3, [contenteditable=true], [role=button], [role=tab], [role=row], [role=option], [role=slider], [role=img]";
/** As large as a notice of one or two lines. */
const [WIDTH, HEIGHT] = [360, 64];
const [FIRST, STEP] = [24, 32];

const NOTICES = "[data-sonner-toaster]";

/** What it costs to cover a point: most where something is used, a little where something can be read or seen. */
function costAt(x: number, y: number): number {
  const below = document.elementsFromPoint(x, y).find((element) => !element.closest(NOTICES));
  if (!below) return 0;
  // No amount of text outweighs one button.
  if (below.closest(USED)) return 100;
  const hasWords = [...below.childNodes].some((child) => child.nodeType === Node.TEXT_NODE && child.nodeValue?.trim());
  return hasWords || below.closest("img, svg, canvas, video") ? 1 : 0;
}

/** So near to each other that no button is between two of them. */
const ACROSS = Array.from({ length: 15 }, (_, at) => at / 14);

/** The same of a notice in the middle of the window. */
const coveredAt = (top: number, height: number): number =>
  ACROSS.flatMap((x) => [0, 0.5, 1].map((y) => costAt(innerWidth / 2 + (x - 0.5) * WIDTH, top + y * height))).reduce(
    (sum, cost) => sum + cost,
    0,
  );

/** How far below the upper edge a notice covers nothing; else the least. */
export function freeTop(height = HEIGHT): number {
  let best = { top: FIRST, covered: Infinity };
  for (let top = FIRST; top + height < innerHeight && best.covered > 0; top += STEP) {
    const covered = coveredAt(top, height);
    if (covered < best.covered) best = { top, covered };
  }
  return best.top;
}

const AGAIN_MS = 400;
/** So often it is looked again after a press, and once another page or dialog is open: what is on it comes a little later. */
const LOOKS = 6;

/**
 * Calls `move` while notices are shown and a page or a dialog has come below them whose titles or buttons they cover. They
 * stay where they are while somebody points at them or scrolls. The result ends that.
 */
export function makeRoom(move: (top: number) => void): () => void {
  let seen = "";
  let looks = 0;
  const lookAgain = () => void (looks = LOOKS);
  window.addEventListener("click", lookAgain, true);
  const rest = runClock(AGAIN_MS, () => {
    const place = `${location.href} ${document.querySelectorAll("[role=dialog],[role=alertdialog]").length}`;
    if (place !== seen) lookAgain();
    seen = place;
    const list = document.querySelector(NOTICES);
    if (looks-- <= 0 || !list || list.matches(":hover, :focus-within")) return;
    const boxes = [...list.children].map((notice) => notice.getBoundingClientRect());
    const top = Math.min(...boxes.map((box) => box.top));
    const height = Math.max(...boxes.map((box) => box.bottom)) - top;
    const best = freeTop(height);
    if (coveredAt(best, height) < coveredAt(top, height)) move(best);
  });
  return () => {
    rest();
    window.removeEventListener("click", lookAgain, true);
  };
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
