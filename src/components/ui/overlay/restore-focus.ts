import { DIALOG_SELECTOR, focusableElements, takeFocus } from "./focus.ts";
import { focusBeside, placeOf } from "./keep-focus.ts";

/** Where focus came from when a dialog opened. */
type Origin = {
  target: Element | null;
  /** Where the target stood and what surrounded it, in case the target itself is gone later. */
  place: Range;
  scope: Element | null;
  /** The way back of the dialog that held the target: one dialog often leads to the next. */
  before: Origin | undefined;
};

const origins = new WeakMap<Element, Origin>();
/** The way back of a dialog that goes at this moment. What opens in its place has the same. */
let leaving: Origin | undefined;

/** Call before the dialog is drawn, so that a field with `autoFocus` isn't taken for the place to return to. */
export function rememberOrigin(): Origin {
  const target = document.activeElement;
  if (leaving && (!target || target === document.body)) return leaving;
  const host = target?.closest(DIALOG_SELECTOR) ?? null;
  return {
    target,
    place: placeOf(target),
    scope: host ?? target?.closest("main,[role='main']") ?? null,
    before: host ? origins.get(host) : undefined,
  };
}

export const setOrigin = (dialog: Element, origin: Origin): unknown => origins.set(dialog, origin);

/** Calls `giveBack` once all that goes and comes together with a dialog is there. */
export function afterLeaving(origin: Origin | null, giveBack: () => void): void {
  leaving = origin ?? undefined;
  // React puts focus back itself while it commits; ours has to come after that.
  queueMicrotask(() => {
    leaving = undefined;
    giveBack();
  });
}

/** Gives focus back after `dialog` closed, unless somebody has given it a better place meanwhile. */
export function restoreFocus(
  dialog: Element | null,
  origin: Origin,
  returnFocus?: () => Element | null | undefined,
): void {
  const holder = document.activeElement;
  if (holder && holder !== document.body && !dialog?.contains(holder)) return;
  if (takeFocus(origin.target) || takeFocus(returnFocus?.())) return;
  for (let step: Origin | undefined = origin; step; step = step.before) {
    if (takeFocus(step.target)) return;
    focusBeside(step.place);
    if (document.activeElement !== holder) return;
    if (step.scope?.isConnected && focusableElements(step.scope).some(takeFocus)) return;
  }
  // Another screen has come to lie over the page meanwhile; the way on stands there.
  if (origin.target?.closest("[inert]")) focusableElements(document.body).some(takeFocus);
}
