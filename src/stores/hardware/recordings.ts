import { create } from "zustand";
import { type HardwareCameraRecording, visibleCameraRecordings } from "#src/services/hardware/camera-recordings.ts";
import { isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { standingNow, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { getCurrentLocalServerClient } from "../connection/index.ts";

type Recordings = {
  deviceSn: string;
  rows: readonly HardwareCameraRecording[];
  /** The device's last word can't be read, so that there may be others. */
  isUncertain: boolean;
};

/** What records at the device that is in use. */
export const useRecordings = create<Recordings>(() => ({ deviceSn: "", rows: [], isUncertain: false }));
subscribeSessionEpochBoundary(() => useRecordings.setState(useRecordings.getInitialState(), true));

const rowsOf = (deviceSn: string) => {
  const known = useRecordings.getState();
  return known.deviceSn === deviceSn ? known.rows : [];
};

/** Asks the device. As long as it says nothing, what is known stays. */
export async function lookForRecordings(client: LocalServerClient): Promise<void> {
  const { deviceSn } = client;
  const sn = getCurrentLocalServerClient()?.deviceSn;
  const { take } = standingNow(() => getCurrentLocalServerClient()?.deviceSn === sn);
  const tell = (rows: readonly HardwareCameraRecording[], isUncertain: boolean) =>
    take(rows, () => useRecordings.setState({ deviceSn, rows, isUncertain }));
  try {
    const rows = visibleCameraRecordings((await client.listActiveCameraRecordings()).snapshot);
    tell(rows ?? rowsOf(deviceSn), rows === undefined);
  } catch (error) {
    if (isMissingRouteError(error)) tell([], false);
    else if (useRecordings.getState().deviceSn !== deviceSn) tell([], false);
  }
}

/** Until the device has been asked anew, nobody knows whether it has really stopped. */
export const doubtRecordings = (): void => useRecordings.setState({ isUncertain: true });
