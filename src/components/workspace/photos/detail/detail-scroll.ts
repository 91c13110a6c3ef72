import { isDialogOpen } from "#src/components/ui/overlay/focus.ts";
import { prefersReducedMotion } from "#src/utils/reduced-motion.ts";
import { photoDetailScrollGeometry } from "#src/utils/photos/detail-scroll.ts";

/** So long after the last movement the page comes to rest. */
const PAUSE_MS = 140;

type DetailElements = {
  /** Its styles read how far the head has folded away. */
  root: HTMLElement;
  scroll: HTMLElement;
  heroHeight: number;
};

/**
 * Folds the large head of a page away while its pictures are scrolled. One that was left in between opens or closes by
 * itself, but never against a hand or below an open menu. The result ends it.
 */
export function attachPhotoDetailScroll({ root, scroll, heroHeight }: DetailElements): () => void {
  const left = new AbortController();
  const { signal } = left;
  const pressed = new Set<number>();
  let isTouched = false;
  let isAway = false;
  let settling: number | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const update = () => {
    const { scrollTop, clientHeight, scrollHeight } = scroll;
    const geometry = photoDetailScrollGeometry(scrollTop, heroHeight, clientHeight, scrollHeight);
    const set = (name: string, value: string) => root.style.setProperty(`--photo-detail-${name}`, value);
    set("viewport-height", `${clientHeight}px`);
    set("progress", String(geometry.progress));
    set("intro-height", `${geometry.distance}px`);
    // The track doesn't move below the hand that is on it.
    if (!pressed.size && !isTouched) set("track-top", `${geometry.trackTop}px`);
    root.toggleAttribute("data-folded", geometry.progress >= 0.5);
    if (settling !== undefined && Math.abs(scrollTop - settling) <= 1) settling = undefined;
    return geometry;
  };
  const settle = () => {
    timer = undefined;
    if (isAway || isTouched || pressed.size || settling !== undefined) return;
    if (isDialogOpen() || document.querySelector("[role=menu]")) return;
    const { snapTarget } = update();
    if (snapTarget === undefined) return;
    settling = snapTarget;
    scroll.scrollTo({ top: snapTarget, behavior: prefersReducedMotion() ? "instant" : "smooth" });
    update();
  };
  const wait = () => {
    clearTimeout(timer);
    timer = setTimeout(settle, PAUSE_MS);
  };
  const onScroll = () => {
    update();
    wait();
  };
  const release = ({ pointerId }: PointerEvent) => {
    pressed.delete(pointerId);
    update();
    wait();
  };
  const interrupt = () => {
    settling = undefined;
  };
  const touch = (isThere: boolean) => () => {
    isTouched = isThere;
    interrupt();
    if (!isThere) wait();
  };
  const passive = { signal, passive: true };
  scroll.addEventListener("scroll", onScroll, passive);
  scroll.addEventListener("wheel", interrupt, passive);
  window.addEventListener("pointerdown", ({ pointerId }) => void pressed.add(pointerId), { signal, capture: true });
  for (const name of ["pointerup", "pointercancel"] as const)
    window.addEventListener(name, release, { signal, capture: true });
  scroll.addEventListener("touchstart", touch(true), passive);
  for (const name of ["touchend", "touchcancel"] as const) window.addEventListener(name, touch(false), passive);
  window.addEventListener("blur", () => void (isAway = true), { signal });
  window.addEventListener("focus", () => void (isAway = false), { signal });
  const resized = new ResizeObserver(update);
  resized.observe(scroll);
  update();
  return () => {
    left.abort();
    resized.disconnect();
    clearTimeout(timer);
  };
}
