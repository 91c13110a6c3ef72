import { Scope } from "#shared/scope.ts";
import { desktop } from "#src/utils/desktop.ts";
import { listen } from "./listen.ts";

const FIELDS =
  "input:not([type=button], [type=checkbox], [type=color], [type=file], [type=radio], [type=range]), textarea, [contenteditable]:not([contenteditable='false'])";
const FRAME_HAS_KEYS = "data-has-keys";
/** Keys lead into a frame, too. */
const AFTER_TAB_MS = 500;
/** Whoever takes the keys again so soon means to. */
const AGAIN_MS = 10_000;

/** A frame hears this when it was emptied, because it took keys that were meant for us. */
export const TOOK_KEYS = "morvane:took-keys";

/**
 * For some seconds after a click in a frame its page may take the focus, also from a field in which the user writes by
 * then. The browser forgets all clicks of a window once somebody makes use of one; this asks for a payment that nobody
 * takes, which the browser refuses without a word.
 */
function forgetClicks(): void {
  if (typeof PaymentRequest !== "function") return;
  const total = { label: "nothing", amount: { currency: "USD", value: "0" } };
  try {
    new PaymentRequest([{ supportedMethods: "https://nothing.invalid/" }], { total }).show().catch(() => {});
  } catch {
    // Then the frame's next grasp is taken back below.
  }
}

/**
 * What the user writes stays in the field in which they write it. Pages of agents and apps stand in frames beside it, and
 * may want to hear it. A frame that does have the keyboard shows that.
 */
export function keepKeysHere(): () => void {
  const scope = new Scope();
  let field: HTMLElement | undefined;
  let tabAt = -Infinity;
  let taken: { by: Element; at: number } | undefined;
  let shown: Element | undefined;
  let wasInFrame = false;
  const show = (frame: Element | undefined) => {
    shown?.removeAttribute(FRAME_HAS_KEYS);
    shown = frame;
    frame?.setAttribute(FRAME_HAS_KEYS, "");
  };
  const takeBack = (frame: HTMLIFrameElement, from: HTMLElement) => {
    const now = performance.now();
    const isMeant = frame.closest("[inert]") !== null || (taken?.by === frame && now - taken.at < AGAIN_MS);
    taken = { by: frame, at: now };
    if (isMeant) {
      frame.removeAttribute("srcdoc");
      frame.src = "about:blank";
      frame.dispatchEvent(new Event(TOOK_KEYS, { bubbles: true }));
    }
    from.focus({ preventScroll: true });
  };
  listen(scope, document, "focusin", ({ target }) => {
    show(undefined);
    field = target instanceof HTMLElement && target.matches(FIELDS) ? target : undefined;
    if (!field || !wasInFrame) return;
    wasInFrame = false;
    if (desktop()) forgetClicks();
  });
  const onKey = ({ key }: KeyboardEvent) => {
    if (["Tab", "F6"].includes(key)) tabAt = performance.now();
  };
  listen(scope, window, "keydown", onKey, { capture: true });
  listen(scope, window, "focus", () => show(undefined));
  listen(scope, window, "blur", () => {
    const frame = document.activeElement;
    if (!(frame instanceof HTMLIFrameElement)) return;
    const byUser = frame.matches(":hover") || performance.now() - tabAt < AFTER_TAB_MS;
    if (field?.isConnected && !byUser) return takeBack(frame, field);
    field = undefined;
    wasInFrame = true;
    show(frame);
  });
  return () => scope.end();
}
