import { useEffect } from "react";
import { create } from "zustand";
import type { AppDraft } from "#src/services/local-server/domains/app-records.ts";
import { isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { onFocus } from "#src/services/page/on-return.ts";
import { useDeviceInUse, useLocalServerClient } from "#src/stores/connection/index.ts";
import { newestQuestion, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { entryFor } from "./catalog.ts";

const none: readonly AppDraft[] = [];
const useDrafts = create<{ deviceSn: string; drafts: readonly AppDraft[] }>(() => ({ deviceSn: "", drafts: none }));
const reads = newestQuestion();
subscribeSessionEpochBoundary(() => {
  reads.drop();
  useDrafts.setState({ deviceSn: "", drafts: none });
});

const load = (client: LocalServerClient | undefined): Promise<void> =>
  reads.ask(async (isNewest) => {
    if (!client) return;
    const { deviceSn } = client;
    const drafts = await client.listNasAppDrafts().catch((error: unknown) => {
      if (isMissingRouteError(error)) return none;
      if (isNewest()) console.warn("[nas-app-drafts] list failed:", error);
      // Those that were there are still right.
      return useDrafts.getState().deviceSn === deviceSn ? useDrafts.getState().drafts : none;
    });
    if (isNewest()) useDrafts.setState({ deviceSn, drafts });
  });

const forget = (id: string): void =>
  useDrafts.setState(({ drafts }) => ({ drafts: drafts.filter((draft) => draft.id !== id) }));

/** Apps that an agent has begun on the connected device. Never those of another one: they are discarded by their id. */
export function useNasAppDrafts() {
  const client = useLocalServerClient();
  const deviceSn = useDeviceInUse();
  const held = useDrafts();
  useEffect(() => {
    const look = () => void load(client);
    look();
    if (!client) return undefined;
    // A draft turns into an app, so both lists are read at the same moments.
    const ends = [onFocus(look), entryFor(client.deviceSn).old.add(look)];
    return () => ends.forEach((end) => end());
  }, [client]);
  return { drafts: held.deviceSn === deviceSn ? held.drafts : none, reload: () => load(client), forget };
}
