import { useEffect } from "react";
import { snMatches } from "#shared/device-serial.ts";
import type { ExplorerPayload } from "#shared/explorer-upload.ts";
import { useTranslation } from "#src/i18n/content.ts";
import { NasSpaceType } from "#shared/device-files.ts";
import { getCurrentLocalServerClient, selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { uploadDroppedSources } from "#src/stores/device-files/desktop-uploads.ts";
import { primeNasSpaces } from "#src/stores/device-files/nas-spaces.ts";
import { desktop } from "#src/utils/desktop.ts";
import { pathName } from "#src/utils/device-files/paths.ts";
import { tellUser } from "#src/utils/notices.ts";

/** Takes what the user sends from Explorer's menu, while a device is connected. */
export function ExplorerUploads() {
  const { t, i18n } = useTranslation("content");
  const deviceSn = useConnectionStore((state) => (selectIsConnected(state) ? state.targetSn : null));
  const locale = i18n.language;
  useEffect(() => {
    const bridge = desktop()?.explorerUploads;
    if (!bridge?.configure || !deviceSn) return;
    const off = bridge.onPayload?.((payload) => {
      upload(payload).catch((error: unknown) => {
        console.warn("[explorer-upload] nothing was uploaded:", error);
        tellUser("error", t("uploadSheet.uploadFailed"));
      });
    });
    void bridge.configure({ deviceSn, locale });
    bridge.setReady?.(true);
    return () => {
      off?.();
      bridge.setReady?.(false);
    };
  }, [deviceSn, locale, t]);
  return null;
}

async function upload({ deviceSn, sources }: ExplorerPayload): Promise<void> {
  const client = getCurrentLocalServerClient();
  if (!client || !snMatches(client.deviceSn, deviceSn)) throw new Error("the device isn't connected any more");
  const spaces = await primeNasSpaces(client);
  const dir = spaces.find(({ type, path }) => type === NasSpaceType.User && path)?.path;
  if (!dir) throw new Error("the device has no folder for the user's files");
  const named = sources.map((source) => ({ ...source, name: pathName(source.path), size: 0 }));
  await uploadDroppedSources(client, dir, named, () => useContextTreeStore.getState().revalidate());
}
