import { useEffect } from "react";
import { create } from "zustand";
import type { AppStoreSubmissionList } from "#src/services/local-server/domains/store-submission-records.ts";
import { isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { getCurrentLocalServerClient, useDeviceInUse, useLocalServerClient } from "#src/stores/connection/index.ts";
import { newestQuestion, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";

const nothing = { deviceSn: "", list: undefined as AppStoreSubmissionList | undefined };
const useSubmissions = create(() => nothing);
const reads = newestQuestion();
subscribeSessionEpochBoundary(() => {
  reads.drop();
  useSubmissions.setState(nothing, true);
});

const load = (client: LocalServerClient, cached: boolean): Promise<void> =>
  reads.ask(async (isNewest) => {
    try {
      const list = await client.listAppStoreSubmissions({ cached });
      if (isNewest()) useSubmissions.setState({ deviceSn: client.deviceSn, list });
    } catch (error) {
      // What is known stays.
      if (!isMissingRouteError(error)) console.warn("[app-store-submit] submissions can't be read:", error);
    }
  });

/** Asks the cloud, too, so that what was done there shows here. */
export async function refreshSubmissions(): Promise<void> {
  const client = getCurrentLocalServerClient();
  if (client) await load(client, false);
}

/** How the device's apps stand with the store: at once as the device remembers it, then as the cloud has it. */
export function useAppStoreSubmissions(): AppStoreSubmissionList | undefined {
  const client = useLocalServerClient();
  const inUse = useDeviceInUse();
  const { deviceSn, list } = useSubmissions();
  useEffect(() => {
    const isStill = () => getCurrentLocalServerClient() === client;
    // A late second look at another device would take the place of this one's first.
    if (client) void load(client, true).then(() => (isStill() ? load(client, false) : undefined));
  }, [client]);
  return deviceSn === inUse ? list : undefined;
}
