import { useSyncExternalStore } from "react";
import { desktop } from "#src/utils/desktop.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { followStored, storedValue } from "#src/utils/storage/stored-value.ts";

/** Tells this window's listeners of both preferences; other windows hear of the storage itself. */
export const AGENT_OFFICE_PREFERENCE_CHANGED_EVENT = "morvane-agent-office-preference-changed";

const subscribe = (key: string) => (listener: () => void) => {
  const off = followStored(key, listener);
  addEventListener(AGENT_OFFICE_PREFERENCE_CHANGED_EVENT, listener);
  return () => {
    off();
    removeEventListener(AGENT_OFFICE_PREFERENCE_CHANGED_EVENT, listener);
  };
};
export const subscribeAgentOfficeEnabled = subscribe(STORAGE_KEYS.agentOfficeEnabled);
export const subscribeAgentOfficePresenceMode = subscribe(STORAGE_KEYS.agentOfficePresence);

const enabled = storedValue(STORAGE_KEYS.agentOfficeEnabled, (text) => text !== "false");
export const getAgentOfficeEnabled = enabled.get;
export const useAgentOfficeEnabled = (): boolean => useSyncExternalStore(subscribeAgentOfficeEnabled, enabled.get);
export function setAgentOfficeEnabled(isEnabled: boolean): void {
  enabled.set(isEnabled);
  dispatchEvent(new CustomEvent(AGENT_OFFICE_PREFERENCE_CHANGED_EVENT));
}

/** Whether an agent is seen from near, at its desk. */
const presence = storedValue(STORAGE_KEYS.agentOfficePresence, (text) => (text === "off" ? "off" : "desk"));
export const useAgentOfficePresenceMode = (): "desk" | "off" =>
  useSyncExternalStore(subscribeAgentOfficePresenceMode, presence.get);

/** Only the application's main window has an office. */
export const hasAgentOffice = (): boolean => desktop()?.window?.role === "main";
