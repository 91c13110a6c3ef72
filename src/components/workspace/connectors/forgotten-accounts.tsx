import { useEffect } from "react";
import { tellDevicesWhatToForget } from "#src/stores/connectors/runtime-cleanup.ts";
import { tellDevicesOfServers } from "#src/stores/connectors/sources.ts";

/** Devices that were away when an account or a server of the user's left hear of it when they are back. */
export function ForgottenAccounts(): null {
  useEffect(tellDevicesWhatToForget, []);
  useEffect(tellDevicesOfServers, []);
  return null;
}
