import { agentNavigationTarget } from "../agent-session.ts";
import { flag, oneOf, type ReadBy } from "../readers.ts";
import { readTraySnapshot, trayOpenRequest } from "../tray.ts";
import { group, mainWindow, request, subscription } from "./kinds.ts";

const applicationMenuAction = oneOf("settings", "check-for-updates", "logout");
export type ApplicationMenuAction = ReadBy<typeof applicationMenuAction>;

/** The workspace tells the system's menus what there is, and they ask it to show some of it. */
export const trayCalls = group("tray", {
  updateSnapshot: request({ accepts: readTraySnapshot, answers: flag, refused: false, from: mainWindow }),
  onOpenRequest: subscription({ gives: trayOpenRequest, to: mainWindow, waits: true }),
});

export const applicationMenuCalls = group("applicationMenu", {
  onAction: subscription({ gives: applicationMenuAction, to: mainWindow }),
});

export const agentNavigationCalls = group("agentNavigation", {
  onNavigate: subscription({ gives: agentNavigationTarget, to: mainWindow, waits: true }),
});
