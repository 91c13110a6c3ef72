import { useEffect, useSyncExternalStore } from "react";
import { create } from "zustand";
import { t } from "#src/i18n/apps.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { changeFailureText, isMissingRouteError } from "#src/services/local-server/index.ts";
import { settled } from "#src/services/local-server/settled.ts";
import { getCurrentLocalServerClient, useDeviceInUse, useLocalServerClient } from "#src/stores/connection/index.ts";
import { tellUser } from "#src/utils/notices.ts";
import { findAppInstance, isNasAppErrorCode } from "./app-instances.ts";
import { patchNasApp, useNasAppCatalog } from "./catalog.ts";
import {
  applyLocalSidebarAppPin,
  arePinsMoved,
  MOST_PINS,
  readPins,
  serverSidebarAppPins,
  type SidebarAppPin,
  subscribeSidebarAppPins,
  writePins,
} from "./local-pins.ts";
import { albumActions } from "./native-apps.ts";
import { keepsNoPins, markWithoutPins, migrateLocalAppPinsToServer, PINS_FULL } from "./pin-migration.ts";

/** Rises when it turns out who keeps the pins of a device. */
const useKeeper = create<{ version: number }>(() => ({ version: 0 }));
const lookAgain = () => useKeeper.setState(({ version }) => ({ version: version + 1 }));

const tellFull = () => tellUser("info", t("apps:pin.full", { max: MOST_PINS }), { id: "app-pins-full" });

/** The apps that are pinned to the rail, the newest first: as the device has them, or this computer for an older one. */
export function useAppPins(): readonly SidebarAppPin[] {
  const client = useLocalServerClient();
  const deviceSn = useDeviceInUse() ?? "";
  const { apps, status } = useNasAppCatalog();
  const local = useSyncExternalStore(subscribeSidebarAppPins, () => readPins(deviceSn));
  useKeeper(({ version }) => version);
  const isDevices = arePinsMoved(deviceSn);
  useEffect(() => {
    if (!apps || status !== "ready" || !client || isDevices) return;
    const { deviceSn: sn } = client;
    void migrateLocalAppPinsToServer(sn, apps, {
      setPinned: async (name, pinned) => client.setNasAppPinned(name, pinned),
      patchApp: (app, fields) => patchNasApp(sn, app, fields),
    }).then(lookAgain);
  }, [apps, status, client, isDevices]);
  const pins = isDevices && apps ? serverSidebarAppPins(apps) : local;
  useEffect(() => {
    // So the rail has them at once the next time.
    if (isDevices && apps) writePins(deviceSn, serverSidebarAppPins(apps));
  }, [apps, deviceSn, isDevices]);
  return pins;
}

export async function setAppPinned(app: DeviceApp, pinned: boolean): Promise<void> {
  const client = getCurrentLocalServerClient();
  if (!client) return tellPinFailure(new Error("the device isn't connected"));
  const { deviceSn } = client;
  const onThisComputer = () => {
    if (applyLocalSidebarAppPin(deviceSn, app, pinned) === "limit-reached") tellFull();
  };
  if (keepsNoPins(deviceSn)) return onThisComputer();
  try {
    const { is_pinned, pinned_at } = await settled(
      () => client.setNasAppPinned(app.name, pinned),
      async () => {
        const now = findAppInstance(await client.listNasApps(), app);
        return now?.is_pinned === pinned ? now : undefined;
      },
    );
    patchNasApp(deviceSn, app, { is_pinned, pinned_at });
    if (!arePinsMoved(deviceSn)) applyLocalSidebarAppPin(deviceSn, app, pinned);
  } catch (error) {
    if (isMissingRouteError(error)) {
      markWithoutPins(deviceSn);
      onThisComputer();
    } else tellPinFailure(error);
  }
}

/** An app that isn't there any more leaves the rail, too. */
export async function forgetPin(name: string): Promise<void> {
  const client = getCurrentLocalServerClient();
  if (!client) return;
  const { deviceSn } = client;
  // A device that has forgotten the app may know nothing of its pin.
  await client.setNasAppPinned(name, false).catch(() => undefined);
  for (const app of (await client.listNasApps().catch(() => undefined)) ?? [])
    if (app.name === name) patchNasApp(deviceSn, app, { is_pinned: false });
  writePins(
    deviceSn,
    readPins(deviceSn).filter((pin) => pin.name !== name),
  );
}

export const setAlbumPinned = (pinned: boolean): Promise<void> => albumActions.pin(pinned).catch(tellPinFailure);

function tellPinFailure(error: unknown): void {
  if (isNasAppErrorCode(error, PINS_FULL)) tellFull();
  else tellUser("error", changeFailureText(error, t("apps:pin.failed")), { cause: error });
}
