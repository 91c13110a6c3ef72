export const FOLD_MOTION_START = "morvane:fold-start";
export const FOLD_MOTION_END = "morvane:fold-end";

const USUAL_MS = 300;
/** Behind this the end of a transition isn't coming any more. */
const GRACE_MS = 40;
const NOTICEABLE_PX = 0.5;

const heightOf = (element: Element) => element.getBoundingClientRect().height;
const tell = (element: Element, event: string) => element.dispatchEvent(new Event(event, { bubbles: true }));

function durationOf(element: Element): number {
  const [first = ""] = getComputedStyle(element).transitionDuration.split(",");
  const ms = Number.parseFloat(first) * (first.trim().endsWith("ms") ? 1 : 1000);
  return (ms > 0 ? ms : USUAL_MS) + GRACE_MS;
}

/**
 * Moves a fold from where it is now to open or closed. The stylesheet owns the frames; this measures the ends. The
 * result cancels: the fold then stands where it is, and the next move begins there.
 */
export function transitionFoldHeight(
  element: HTMLElement,
  content: HTMLElement,
  open: boolean,
  reduced: boolean,
  onComplete: () => void,
): () => void {
  const { style, dataset } = element;
  let target = open ? heightOf(content) : 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isOver = false;

  style.transition = "none";
  style.height = `${heightOf(element)}px`;
  style.opacity = getComputedStyle(element).opacity;
  // The measuring makes the browser take note of the start.
  heightOf(element);
  style.transition = "";
  dataset["foldPhase"] = open ? "opening" : "closing";
  style.opacity = "";
  tell(element, FOLD_MOTION_START);

  const stop = () => {
    isOver = true;
    clearTimeout(timer);
    sizes?.disconnect();
    element.removeEventListener("transitionend", ended);
  };
  const finish = () => {
    if (isOver) return;
    stop();
    dataset["foldPhase"] = open ? "open" : "closed";
    style.height = "";
    onComplete();
    tell(element, FOLD_MOTION_END);
  };
  const ended = ({ target: moved, propertyName }: TransitionEvent) => {
    if (moved === element && propertyName === "height") finish();
  };
  const moveTo = (height: number) => {
    target = height;
    style.height = `${height}px`;
    clearTimeout(timer);
    timer = setTimeout(finish, durationOf(element));
  };
  // What grows while it opens takes the fold along.
  const follow = () => {
    const height = heightOf(content);
    if (!isOver && Math.abs(height - target) >= NOTICEABLE_PX) moveTo(height);
  };
  const sizes = open && !reduced && typeof ResizeObserver !== "undefined" ? new ResizeObserver(follow) : undefined;

  if (reduced) finish();
  else {
    element.addEventListener("transitionend", ended);
    moveTo(target);
    sizes?.observe(content);
  }
  return () => {
    if (isOver) return;
    stop();
    tell(element, FOLD_MOTION_END);
  };
}
