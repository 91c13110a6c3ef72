import type { MenuItem } from "#platform/services.ts";
import type { Platform } from "#platform/shell.ts";
import type { ApplicationMenuAction } from "#shared/bridge/menu-calls.ts";
import { hostTexts } from "#shared/host-texts/host-texts.ts";

export type CommandContext = {
  signedIn: boolean;
  /** The workspace page carries out commands now. */
  rendererReady: boolean;
  /** An application that runs from its clone is renewed there. */
  canUpdate: boolean;
  onAction: (action: ApplicationMenuAction) => void;
};

/** Settings, looking for updates and signing out: the page does all three. */
export function applicationCommandItems(locale: string, platform: Platform, context?: CommandContext): MenuItem[] {
  const labels = hostTexts(locale).tray;
  const enabled = context !== undefined && context.signedIn && context.rendererReady;
  const item = (id: ApplicationMenuAction, label: string): MenuItem => ({
    kind: "item",
    label,
    enabled,
    ...(id === "settings" && platform === "darwin" && { accelerator: "Command+," }),
    onClick: () => enabled && context.onAction(id),
  });
  return [
    item("settings", labels.settings),
    ...(context?.canUpdate ? [item("check-for-updates", labels.checkForUpdates)] : []),
    item("logout", labels.logout),
  ];
}
