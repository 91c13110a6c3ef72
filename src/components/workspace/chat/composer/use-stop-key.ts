import { useEffect, useEffectEvent } from "react";
import { isOverlayOpen } from "#src/components/ui/overlay/overlay-stack.ts";
import { matchesBinding, useShortcutStore } from "#src/stores/shortcuts/index.ts";
import { isComposing } from "#src/utils/composing.ts";

/** The key that stops an answer. It means the chat only while nothing lies over it and nothing beside it is in use. */
export function useStopKey(stop: () => void): void {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const { recording, getBinding } = useShortcutStore.getState();
    if (recording || event.defaultPrevented || event.repeat || isComposing(event)) return;
    const { target } = event;
    const isInChat = target === document.body || (target instanceof Element && target.closest("[data-chat-panel]"));
    const isCovered = isOverlayOpen() || document.querySelector("[data-settings-page]") !== null;
    if (!isInChat || isCovered || !matchesBinding(event, getBinding("stop-generation"))) return;
    event.preventDefault();
    stop();
  });
  useEffect(() => {
    const hear = (event: KeyboardEvent) => onKeyDown(event);
    document.addEventListener("keydown", hear);
    return () => document.removeEventListener("keydown", hear);
  }, []);
}
