import { agentNavigationTarget } from "../agent-session.ts";
import { group, local, mainWindow as to, subscription } from "./kinds.ts";

const no = local({ make: () => async (_wish?: boolean) => false, to });
const nothing = local({ make: () => () => {}, to });

/** Gone from the host, but pages of an older bundle may still start it. All but the navigation then stands still. */
export const agentWorkbenchCalls = group("agentWorkbench", {
  isSupported: no,
  setEnabled: no,
  setPreferences: local({ make: () => async (preferences: unknown) => preferences, to }),
  publishSnapshot: nothing,
  heartbeat: nothing,
  respondCommand: nothing,
  onCommand: local({ make: () => () => () => {}, to }),
  onNavigate: subscription({ gives: agentNavigationTarget, to, waits: true }),
});
