import { useSyncExternalStore } from "react";
import { desktop } from "#src/utils/desktop.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";

/** Tells this window's listeners; other windows hear of the storage itself. */
export const AGENT_OFFICE_PREFERENCE_CHANGED_EVENT = "morvane-agent-office-preference-changed";

export const getAgentOfficeEnabled = (): boolean => storage.getString(STORAGE_KEYS.agentOfficeEnabled) !== "false";

function keep(key: string, value: string): void {
  storage.keep(key, value);
  dispatchEvent(new CustomEvent(AGENT_OFFICE_PREFERENCE_CHANGED_EVENT));
}
export const setAgentOfficeEnabled = (isEnabled: boolean): void =>
  keep(STORAGE_KEYS.agentOfficeEnabled, String(isEnabled));

const subscribe = (own: string) => (listener: () => void) => {
  if (typeof window === "undefined") return () => undefined;
  const hear = ({ key }: StorageEvent) => key === own && listener();
  window.addEventListener(AGENT_OFFICE_PREFERENCE_CHANGED_EVENT, listener);
  window.addEventListener("storage", hear);
  return () => {
    window.removeEventListener(AGENT_OFFICE_PREFERENCE_CHANGED_EVENT, listener);
    window.removeEventListener("storage", hear);
  };
};
export const subscribeAgentOfficeEnabled = subscribe(STORAGE_KEYS.agentOfficeEnabled);
export const subscribeAgentOfficePresenceMode = subscribe(STORAGE_KEYS.agentOfficePresence);

export const useAgentOfficeEnabled = (): boolean =>
  useSyncExternalStore(subscribeAgentOfficeEnabled, getAgentOfficeEnabled);

/** Whether an agent is seen from near, at its desk. */
const getAgentOfficePresenceMode = (): "desk" | "off" =>
  storage.getString(STORAGE_KEYS.agentOfficePresence) === "off" ? "off" : "desk";
export const useAgentOfficePresenceMode = (): "desk" | "off" =>
  useSyncExternalStore(subscribeAgentOfficePresenceMode, getAgentOfficePresenceMode);

/** Only the application's main window has an office. */
export const hasAgentOffice = (): boolean => desktop()?.window?.role === "main";
