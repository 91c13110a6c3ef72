import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef } from "react";
import { isComposing } from "#src/utils/composing.ts";
import { DIALOG_SELECTOR, firstField, takeFocus, trapTabKey } from "./focus.ts";
import { isTopOverlay } from "./overlay-stack.ts";
import { afterLeaving, rememberOrigin, restoreFocus, setOrigin } from "./restore-focus.ts";
import { useMayOpen } from "./use-overlay-z-index.ts";

type AutoFocus = ((event: Event) => void) | undefined;

export type DialogLayerOptions = {
  open: boolean;
  /** The place in the overlay stack; the dialog is drawn once it has one. */
  z: number | undefined;
  onClose: () => void;
  /** Whether Escape closes. */
  keyboard?: boolean | undefined;
  /** Where focus goes when the element that opened the dialog is gone. */
  returnFocus?: (() => Element | null | undefined) | undefined;
  /** Either can cancel its event and place focus itself. */
  onOpenAutoFocus?: AutoFocus;
  onCloseAutoFocus?: AutoFocus;
};

const isCancelled = (handler: AutoFocus): boolean => {
  const event = new Event("autofocus", { cancelable: true });
  handler?.(event);
  return event.defaultPrevented;
};

/** The one rule for everything modal: focus comes in, to the field that it begins with, Tab stays in, Escape closes the topmost, focus goes back. */
export function useDialogLayer(
  dialog: RefObject<HTMLElement | null>,
  { open, z, onClose, keyboard = true, returnFocus, onOpenAutoFocus, onCloseAutoFocus }: DialogLayerOptions,
): void {
  const origin = useRef<ReturnType<typeof rememberOrigin>>(null);
  const entered = useRef(false);

  const enter = useEffectEvent(() => {
    entered.current = true;
    const element = dialog.current;
    if (!element || !origin.current) return;
    setOrigin(element, origin.current);
    if (isCancelled(onOpenAutoFocus) || element.contains(document.activeElement)) return;
    if (!takeFocus(firstField(element))) element.focus({ preventScroll: true });
  });
  const leave = useEffectEvent((element: HTMLElement | null) => {
    const from = origin.current;
    entered.current = false;
    afterLeaving(from, () => {
      if (entered.current || !from || isCancelled(onCloseAutoFocus)) return;
      restoreFocus(element, from, returnFocus);
    });
  });
  const mayOpen = useMayOpen(open);
  useLayoutEffect(() => {
    if (mayOpen) origin.current = rememberOrigin();
  }, [mayOpen]);
  useLayoutEffect(() => {
    if (!open || z === undefined) return;
    const element = dialog.current;
    enter();
    return () => leave(element);
  }, [open, z, dialog]);

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (z === undefined || !isTopOverlay(z) || event.defaultPrevented || isComposing(event)) return;
    if (event.key === "Tab" && !isInOtherDialog(event, dialog.current)) trapTabKey(event, dialog.current);
    if (event.key === "Escape" && keyboard) {
      event.preventDefault();
      onClose();
    }
  });
  // Runs before any handler inside the page, so that nothing in the dialog can swallow its Escape.
  const onKeyDownFirst = useEffectEvent((event: KeyboardEvent) => {
    if (z === undefined || !isTopOverlay(z) || event.defaultPrevented || isComposing(event)) return;
    if (event.key !== "Escape" || !keyboard || !(event.target instanceof Element)) return;
    if (event.target.closest("[data-dropdown-popup], [data-owns-escape]")) return;
    if (event.target.closest(DIALOG_SELECTOR) !== dialog.current) return;
    event.stopPropagation();
    event.preventDefault();
    onClose();
  });
  useEffect(() => {
    if (!open || z === undefined) return;
    const bubbling = (event: KeyboardEvent) => onKeyDown(event);
    const capturing = (event: KeyboardEvent) => onKeyDownFirst(event);
    document.addEventListener("keydown", bubbling);
    window.addEventListener("keydown", capturing, true);
    return () => {
      document.removeEventListener("keydown", bubbling);
      window.removeEventListener("keydown", capturing, true);
    };
  }, [open, z]);
}

function isInOtherDialog(event: Event, own: HTMLElement | null): boolean {
  const around = event.target instanceof Element ? event.target.closest(DIALOG_SELECTOR) : null;
  return around !== null && around !== own;
}
