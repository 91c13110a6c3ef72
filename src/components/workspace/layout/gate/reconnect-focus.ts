import { takeFocus } from "#src/components/ui/overlay/focus.ts";

/** Marks the control that reconnects a device. */
const RECONNECT_ACTION = "data-device-reconnect-action";

/** After a reconnect screen has come or gone, focus goes to where the user goes on. */
export function handoffReconnectFocus(fallback?: Element | null): void {
  requestAnimationFrame(() => {
    if (takeFocus(document.querySelector(`[${RECONNECT_ACTION}]`)) || takeFocus(fallback)) return;
    const main = document.querySelector("main,[role='main']");
    // The first button of a page would show its name beside it, on a phone for good.
    if (!takeFocus(main?.querySelector("[data-route-focus-anchor]"))) takeFocus(main);
  });
}
