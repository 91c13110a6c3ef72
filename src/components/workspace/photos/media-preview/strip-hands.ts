const CLICK_PX = 4;
const FRAME_MS = 16;
const [DECAY, SLOWEST] = [0.92, 0.5];
const HELD_MS = 100;

type Drag = {
  id: number;
  startX: number;
  startScroll: number;
  lastX: number;
  lastT: number;
  /** In pixels for each millisecond. */
  velocity: number;
  moved: boolean;
};

/** While this stands on a strip, the hand that moves it leads. */
export const LED = "data-led";

/**
 * Lets a strip be dragged. One that is thrown goes on for a while, and stops at a picture. `onCentre` hears which one is in
 * the middle. The result ends it.
 */
export function followHands(strip: HTMLElement, step: number, onCentre: (place: number) => void): () => void {
  const left = new AbortController();
  let drag: Drag | undefined;
  let frame = 0;
  let swallows = false;
  const centre = () => Math.round(strip.scrollLeft / step);
  const snap = () => {
    strip.removeAttribute(LED);
    strip.scrollLeft = centre() * step;
    onCentre(centre());
  };
  const glide = (speed: number) => {
    if (Math.abs(speed) < SLOWEST) return snap();
    strip.scrollLeft -= speed;
    onCentre(centre());
    frame = requestAnimationFrame(() => glide(speed * DECAY));
  };
  const begin = ({ button, pointerId: id, clientX: x, timeStamp: lastT }: PointerEvent) => {
    if (button !== 0) return;
    cancelAnimationFrame(frame);
    swallows = false;
    drag = { id, startX: x, startScroll: strip.scrollLeft, lastX: x, lastT, velocity: 0, moved: false };
  };
  const move = ({ pointerId, clientX, timeStamp }: PointerEvent) => {
    if (drag?.id !== pointerId) return;
    const moved = clientX - drag.startX;
    if (!drag.moved && Math.abs(moved) <= CLICK_PX) return;
    drag.moved = true;
    strip.setAttribute(LED, "");
    strip.scrollLeft = drag.startScroll - moved;
    if (timeStamp > drag.lastT) drag.velocity = (clientX - drag.lastX) / (timeStamp - drag.lastT);
    drag.lastX = clientX;
    drag.lastT = timeStamp;
    onCentre(centre());
  };
  const end = ({ pointerId, timeStamp }: PointerEvent) => {
    if (drag?.id !== pointerId) return;
    const { moved, lastT, velocity } = drag;
    drag = undefined;
    if (!moved) return;
    swallows = true;
    glide(timeStamp - lastT > HELD_MS ? 0 : velocity * FRAME_MS);
  };
  const swallow = (event: Event) => {
    if (swallows) event.stopPropagation();
    swallows = false;
  };
  const { signal } = left;
  strip.addEventListener("pointerdown", begin, { signal });
  // The hand may leave the strip meanwhile.
  window.addEventListener("pointermove", move, { signal, passive: true });
  window.addEventListener("pointerup", end, { signal, passive: true });
  window.addEventListener("pointercancel", end, { signal, passive: true });
  strip.addEventListener("click", swallow, { signal, capture: true });
  return () => {
    left.abort();
    cancelAnimationFrame(frame);
  };
}
