import { snMatches } from "#shared/device-serial.ts";
import {
  isContractMismatchActive,
  type LocalServerClient,
  useContractMismatchStore,
} from "#src/services/local-server/index.ts";
import { busySources } from "#src/utils/busy-sources.ts";
import { isBusyNow } from "./destructive-reconnect.ts";
import { useConnectionStore } from "./store.ts";

type Recheck = {
  /** The device that may speak another version by now. */
  deviceSn?: string;
  /** "firmware" after an upgrade of the device. */
  source?: "firmware";
};

/**
 * While the device speaks another version of the chat contract, connects anew to hear which one it speaks now. Nothing
 * that runs is interrupted for it.
 */
export async function recheckContractVersion({ deviceSn, source }: Recheck = {}): Promise<
  "skipped" | "busy" | "started"
> {
  const { result, reconnect } = useConnectionStore.getState();
  const mismatch = useContractMismatchStore.getState();
  const connectedSn = result?.deviceSn;
  if (!isContractMismatchActive() || !connectedSn || (deviceSn && !snMatches(deviceSn, connectedSn))) return "skipped";
  const isKnown =
    snMatches(mismatch.recheckDeviceSn, connectedSn) && (mismatch.recheckAwaitingHandshake || mismatch.rechecked);
  if (source === "firmware" && isKnown) return "skipped";
  if (isBusyNow() || busySources.anyBusy("composerUploads")) {
    if (source !== "firmware") mismatch.noteRecheckDeferredBusy();
    return "busy";
  }
  if (!mismatch.beginRecheck(Date.now(), connectedSn)) return "skipped";
  const before = mismatch.mismatch?.serverContractVersion;
  try {
    await reconnect();
  } finally {
    mismatch.endRecheck(useContractMismatchStore.getState().mismatch?.serverContractVersion !== before);
  }
  return "started";
}

/** A device that was away may have been updated there. What it says to any read tells which version it speaks now. */
export function hearContractVersion(client: LocalServerClient): void {
  if (isContractMismatchActive()) client.listAllChatSessions({ limit: 1, preview: false }).catch(() => {});
}
