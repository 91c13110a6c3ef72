import { useLocation } from "@tanstack/react-router";
import { useEffect } from "react";
import { isDialogOpen } from "#src/components/ui/overlay/focus.ts";
import { useBreakpoint } from "#src/components/ui/use-breakpoint.ts";
import { useConversationSearchStore } from "#src/stores/conversation-search/index.ts";
import { useShortcutStore } from "#src/stores/shortcuts/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { isComposing } from "#src/utils/composing.ts";

/** Screens of the library have a search of their own. */
const LIBRARY = /^\/workspace\/(files|photos|context)(\/|$)/;

function onKeyDown(event: KeyboardEvent): void {
  const { key, metaKey, ctrlKey, altKey, shiftKey } = event;
  if (event.defaultPrevented || event.repeat || isComposing(event)) return;
  if (key.toLowerCase() !== "k" || !(metaKey || ctrlKey) || altKey || shiftKey) return;
  const isCovered = isDialogOpen() || document.querySelector("[data-settings-page]") !== null;
  if (useShortcutStore.getState().recording || isCovered) return;
  event.preventDefault();
  useWorkspaceStore.getState().setRailExpanded(true);
  useConversationSearchStore.getState().show();
}

/** Command or Control with K searches the conversations. */
export function ConversationSearchShortcut(): null {
  const isWide = useBreakpoint("md");
  const isLibrary = useLocation({ select: ({ pathname }) => LIBRARY.test(pathname) });
  const isOn = isWide && !isLibrary;
  useEffect(() => {
    if (!isOn) return;
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, [isOn]);
  return null;
}
