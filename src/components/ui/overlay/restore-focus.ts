import { DIALOG_SELECTOR, focusableElements, takeFocus } from "./focus.ts";

/** Where focus came from when a dialog opened. */
type Origin = {
  target: Element | null;
  /** What surrounded the target, in case the target itself is gone later. */
  scope: Element | null;
  /** The way back of the dialog that held the target: one dialog often leads to the next. */
  before: Origin | undefined;
};

const origins = new WeakMap<Element, Origin>();

/** Call before the dialog is drawn, so that a field with `autoFocus` isn't taken for the place to return to. */
export function rememberOrigin(): Origin {
  const target = document.activeElement;
  const host = target?.closest(DIALOG_SELECTOR) ?? null;
  return {
    target,
    scope: host ?? target?.closest("main,[role='main']") ?? null,
    before: host ? origins.get(host) : undefined,
  };
}

export const setOrigin = (dialog: Element, origin: Origin): unknown => origins.set(dialog, origin);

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
    if (step.scope?.isConnected && focusableElements(step.scope).some(takeFocus)) return;
  }
  // Another screen has come to lie over the page meanwhile; the way on stands there.
  if (origin.target?.closest("[inert]")) focusableElements(document.body).some(takeFocus);
}
