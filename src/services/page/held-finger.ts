/** Other browsers tell by themselves that a finger rests, and do so before. */
const HOLD_MS = 650;
const MOVED = 10;

/**
 * The menus of the right mouse button open where a finger rests. Safari tells nobody of that, so there it is told for it.
 */
export function openMenusByHolding(): void {
  let resting: ReturnType<typeof setTimeout> | undefined;
  let from = { x: 0, y: 0 };
  const end = () => clearTimeout(resting);
  /** The finger that has opened a menu presses nothing when it leaves. */
  const pressNothing = (event: Event) => event.preventDefault();
  const early = { capture: true };
  const begin = (event: PointerEvent) => {
    end();
    removeEventListener("touchend", pressNothing, early);
    if (event.pointerType !== "touch" || !event.isPrimary) return;
    const { target, clientX, clientY } = event;
    from = { x: clientX, y: clientY };
    resting = setTimeout(() => {
      const asked = new MouseEvent("contextmenu", { bubbles: true, cancelable: true, button: 2, clientX, clientY });
      if (target?.dispatchEvent(asked) === false)
        addEventListener("touchend", pressNothing, { ...early, once: true, passive: false });
    }, HOLD_MS);
  };
  addEventListener("pointerdown", begin, early);
  addEventListener("pointermove", (event) => {
    if (Math.hypot(event.clientX - from.x, event.clientY - from.y) > MOVED) end();
  });
  for (const type of ["pointerup", "pointercancel", "contextmenu"]) addEventListener(type, end, early);
}
