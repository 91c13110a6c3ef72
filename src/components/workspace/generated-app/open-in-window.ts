import { deviceForWindow } from "#src/components/preview/native-preview.ts";
import { primeSourceGateway } from "#src/services/apps/source-gateway.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { madeAtOf } from "#src/stores/device-apps/index.ts";
import { desktop } from "#src/utils/desktop.ts";

/** Answers whether the app has a window now. One that stands comes to the front. */
export async function openAppInWindow(
  client: LocalServerClient | undefined,
  app: Pick<DeviceApp, "created_at" | "name" | "source_gateway_read">,
  title: string,
): Promise<boolean> {
  const openApp = desktop()?.previewWindow?.openApp;
  if (!client || !openApp) return false;
  await primeSourceGateway(client, app);
  const madeAt = madeAtOf(app);
  const shown = { mode: "app", appName: app.name, title, ...(madeAt && { madeAt }) } as const;
  return openApp({ ...shown, ...deviceForWindow(client) }).catch(() => false);
}

/** The same for the photos of the device. */
export async function openPhotosInWindow(client: LocalServerClient | undefined, title: string): Promise<boolean> {
  const openPhotos = desktop()?.previewWindow?.openPhotos;
  if (!client || !openPhotos) return false;
  const { result } = useConnectionStore.getState();
  const mode = result?.deviceSn === client.deviceSn ? result.mode : undefined;
  return openPhotos({ mode: "photos", title, ...deviceForWindow(client), ...(mode && { connectionMode: mode }) }).catch(
    () => false,
  );
}
