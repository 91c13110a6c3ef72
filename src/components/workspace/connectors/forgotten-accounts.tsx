import { useEffect } from "react";
import { tellDevicesWhatToForget } from "#src/stores/connectors/runtime-cleanup.ts";

/** Devices that were away when an account left hear of it when they are back. */
export function ForgottenAccounts(): null {
  useEffect(tellDevicesWhatToForget, []);
  return null;
}
