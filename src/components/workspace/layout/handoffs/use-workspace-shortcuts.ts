import { useEffect, useEffectEvent } from "react";
import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { isOverlayOpen } from "#src/components/ui/overlay/overlay-stack.ts";
import {
  followShortcutsOfOtherWindows,
  matchesBinding,
  type ShortcutAction,
  useShortcutStore,
  writesText,
} from "#src/stores/shortcuts/index.ts";
import { isComposing } from "#src/utils/composing.ts";
import { isEditable } from "#src/utils/editable.ts";
import { useNewChat } from "./use-new-chat.ts";

function toggleFullScreen(): void {
  const page = document.documentElement;
  // A browser may refuse; then everything stays as it is.
  (document.fullscreenElement ? document.exitFullscreen() : page.requestFullscreen()).catch(() => {});
}

/** Shortcuts that work wherever one is in the workspace. They stand still while settings or a dialog are open. */
export function useWorkspaceShortcuts(): void {
  const { openSettings } = useSettingsNav();
  const { openBlankChat } = useNewChat();
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const { recording, getBinding } = useShortcutStore.getState();
    if (recording || event.defaultPrevented || event.repeat || isComposing(event)) return;
    const isPressed = (id: ShortcutAction) => {
      const binding = getBinding(id);
      return matchesBinding(event, binding) && !(binding && writesText(binding) && isEditable(event.target));
    };
    const isCovered = isOverlayOpen() || document.querySelector("[data-settings-page]") !== null;
    const act = isPressed("toggle-fullscreen")
      ? toggleFullScreen
      : isCovered
        ? undefined
        : isPressed("open-settings")
          ? () => openSettings("settings")
          : isPressed("new-session")
            ? () => void openBlankChat()
            : undefined;
    if (!act) return;
    event.preventDefault();
    act();
  });
  useEffect(() => {
    const hear = (event: KeyboardEvent) => onKeyDown(event);
    document.addEventListener("keydown", hear);
    const end = followShortcutsOfOtherWindows();
    return () => {
      document.removeEventListener("keydown", hear);
      end();
    };
  }, []);
}
