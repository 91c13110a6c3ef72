import { list, text } from "#shared/readers.ts";
import { clearConnectorAccountRuntimeState } from "#src/services/local-server/domains/custom-connectors.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { readOwnedRecord, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";

const KEY = STORAGE_KEYS.connectorAccountsToForget;
const serialNumbers = list(text(64), 64);
const waiting = (): string[] => serialNumbers(readOwnedRecord(KEY)) ?? [];

/** Before an account is disconnected: whoever ends the application right then must not leave it on the device. */
export async function expectToForget(): Promise<void> {
  const { targetSn } = useConnectionStore.getState();
  if (targetSn) writeOwnedRecord(KEY, [...new Set([...waiting(), targetSn])]);
  await storage.onDisk();
}

/** The device may still hold what it got for an account that is gone. One that is away is told when it is back. */
export function forgetAccountsOnDevice(): void {
  const { targetSn } = useConnectionStore.getState();
  const isNoted = targetSn !== null && writeOwnedRecord(KEY, [...new Set([...waiting(), targetSn])]);
  void tellDevice(!isNoted);
}

/** Where the computer has no room for the note, it is told at once or never. */
async function tellDevice(isUnnoted = false): Promise<void> {
  const { result, targetSn } = useConnectionStore.getState();
  if (!result || !targetSn || !(isUnnoted || waiting().includes(targetSn))) return;
  const isCurrent = () => useConnectionStore.getState().result === result;
  try {
    await clearConnectorAccountRuntimeState(result.client, { isCurrent });
    writeOwnedRecord(
      KEY,
      waiting().filter((sn) => sn !== targetSn),
    );
  } catch (error) {
    console.warn("[connectors] the device still has to forget accounts:", error);
  }
}

/** Goes on with what an earlier start left, and with each device that comes back. */
export function tellDevicesWhatToForget(): () => void {
  void tellDevice();
  return useConnectionStore.subscribe(({ result }, before) => {
    if (result && result !== before.result) void tellDevice();
  });
}
