import { useNavigate } from "@tanstack/react-router";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { t as translate } from "#src/i18n/apps.ts";
import type { AppDraft } from "#src/services/local-server/domains/app-records.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import type { NativeApp } from "#src/services/local-server/domains/installed-apps.ts";
import { settled } from "#src/services/local-server/settled.ts";
import { changeFailureText } from "#src/services/local-server/index.ts";
import { getCurrentLocalServerClient, useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { deviceNow } from "#src/stores/device-apps/device-now.ts";
import { titleOf } from "#src/stores/device-apps/index.ts";
import { useNativeApps } from "#src/stores/device-apps/native-apps.ts";
import { setAlbumPinned, setAppPinned, useAppPins } from "#src/stores/device-apps/pinning.ts";
import { openAppInWindow, openPhotosInWindow } from "../open-in-window.ts";
import { useOpenGeneratedApp, useOpenNativePhotos } from "../rail-apps.ts";
import { type AppAction, useAlbumTexts, useDraftTitle } from "./installed-rows.tsx";
import { moveKeyOf, PHOTOS_KEY } from "./order.ts";
import type { AppDialog } from "./use-app-dialogs.tsx";

const noWindow = () => notify.error(translate("apps:page.windowFailed"));

/** What the menus of apps and of the album do. */
export function useAppActions(openDialog: (dialog: AppDialog) => void, toTop: (key: string) => void) {
  const open = useOpenGeneratedApp();
  const openPhotos = useOpenNativePhotos();
  const { name: albumName } = useAlbumTexts(useNativeApps()?.photos);
  const pins = useAppPins();
  const onApp = (action: AppAction, app: DeviceApp) => {
    if (action === "open") open(app.name);
    else if (action === "window") {
      const client = getCurrentLocalServerClient();
      void openAppInWindow(client, app, titleOf(app)).then((isOpen) => isOpen || noWindow());
    } else if (action === "top") toTop(moveKeyOf(app));
    else if (action === "pin") void setAppPinned(app, !pins.some(({ name }) => name === app.name));
    else openDialog({ kind: action, app });
  };
  const onAlbum = (action: AppAction, photos: NativeApp) => {
    if (action === "open") openPhotos();
    else if (action === "window")
      void openPhotosInWindow(getCurrentLocalServerClient(), albumName).then((isOpen) => isOpen || noWindow());
    else if (action === "top") toTop(PHOTOS_KEY);
    else if (action === "pin") void setAlbumPinned(!photos.pinned);
    else if (action === "edit" || action === "delete") openDialog({ kind: action, photos });
  };
  return { onApp, onAlbum };
}

/** A draft goes on in the conversation in which it was begun, or in a new one when nobody knows that. */
export function useDraftActions(forget: (id: string) => void) {
  const navigate = useNavigate();
  const confirm = useConfirm();
  const title = useDraftTitle();
  const client = useStandingLocalServerClient();
  return {
    onContinue: ({ session_id, agent_id }: AppDraft) =>
      void navigate({
        to: "/workspace/apps",
        search: session_id && agent_id ? { create: session_id, agent: agent_id } : { create: "new" },
      }),
    onDiscard: async (draft: AppDraft) => {
      const now = deviceNow(client);
      const isSure = await confirm({
        title: translate("apps:draft.discardTitle", { name: title(draft) }),
        description: translate("apps:draft.discardNote"),
        confirmLabel: translate("apps:draft.discard"),
        cancelLabel: translate("apps:draft.keep"),
        tone: "destructive",
      });
      // Another device may have another draft under this id.
      const device = now();
      if (!isSure || !device) return;
      const discard = () => device.discardNasAppDraft(draft.id).then(() => true);
      const isGone = async () => !(await device.listNasAppDrafts()).some(({ id }) => id === draft.id) || undefined;
      await settled(discard, isGone).then(
        () => forget(draft.id),
        (error: unknown) =>
          notify.error(changeFailureText(error, translate("apps:draft.discardFailed")), { cause: error }),
      );
    },
  };
}
