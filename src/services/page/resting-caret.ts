import { Scope } from "#shared/scope.ts";
import { listen } from "./listen.ts";

const BLINKS_FOR_MS = 10_000;

/**
 * A caret that blinks has its page drawn twice a second for as long as the window is open, which is most of what an idle
 * one costs. So it stands still once nobody has typed for a while.
 */
export function letCaretRest(): () => void {
  const scope = new Scope();
  let resting: HTMLElement | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const blink = () => {
    clearTimeout(timer);
    resting?.style.removeProperty("caret-animation");
    resting = undefined;
  };
  const rest = () => {
    if (!(document.activeElement instanceof HTMLElement)) return;
    resting = document.activeElement;
    resting.style.setProperty("caret-animation", "manual");
  };
  const onUse = () => {
    blink();
    timer = setTimeout(rest, BLINKS_FOR_MS);
  };
  scope.add(blink);
  for (const event of ["keydown", "pointerdown", "focusin"] as const)
    listen(scope, document, event, onUse, { capture: true, passive: true });
  return () => scope.end();
}
