import { type ReactNode, useState } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { t as translate } from "#src/i18n/apps.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import type { NativeApp } from "#src/services/local-server/domains/installed-apps.ts";
import type { AppStoreSubmissionList } from "#src/services/local-server/domains/store-submission-records.ts";
import { failureReason } from "#src/services/local-server/index.ts";
import { refreshSubmissions } from "#src/stores/app-store/submissions.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { diffNasAppEdit, diffNativeAppEdit, firstSign } from "#src/stores/device-apps/app-edit.ts";
import { deleteAppInstance, editAppInstance } from "#src/stores/device-apps/change-app.ts";
import { deviceNow } from "#src/stores/device-apps/device-now.ts";
import { patchNasApp, titleOf } from "#src/stores/device-apps/index.ts";
import { albumActions } from "#src/stores/device-apps/native-apps.ts";
import { removeGeneratedAppPreview } from "../app-preview.ts";
import { AppEditDialog } from "../dialogs/edit-dialog.tsx";
import { AppGrantsDialog } from "../dialogs/grants-dialog.tsx";
import { GeneratedAppLogsDialog } from "../dialogs/logs-dialog.tsx";
import { tellDeleted } from "../dialogs/tell-deleted.ts";
import { AppUninstallDialog } from "../dialogs/uninstall-dialog.tsx";
import { AppStoreAuthorActionDialog } from "../submit/author-dialog.tsx";
import { appStoreSubmitBadge, myPublishedAssets } from "../submit/status.ts";
import { useNasAppAiFix } from "../use-app-ai-fix.ts";
import { useAlbumTexts } from "./installed-rows.tsx";

export type AppDialog =
  | { kind: "logs" | "grants" | "delete" | "edit"; app: DeviceApp }
  | { kind: "delete" | "edit"; photos: NativeApp };

/** The dialogs of the list, one at a time. */
export function useAppDialogs(
  submissions: AppStoreSubmissionList | undefined,
  reload: () => Promise<void>,
): [open: (dialog: AppDialog) => void, dialogs: ReactNode] {
  const [shown, setShown] = useState<{ dialog: AppDialog; deviceSn: string | undefined }>();
  const client = useStandingLocalServerClient();
  // What it is about lies on a device that the page has left.
  if (shown && client && client.deviceSn !== shown.deviceSn) setShown(undefined);
  const dialog = shown?.dialog;
  const fix = useNasAppAiFix();
  const [deleting, setDeleting] = useState(false);
  const [isUnlisting, setUnlisting] = useState(false);
  const close = () => setShown(undefined);
  const app = dialog && "app" in dialog ? dialog.app : undefined;
  const photos = dialog && "photos" in dialog ? dialog.photos : undefined;
  const album = useAlbumTexts(photos);
  const defaults = useAlbumTexts(undefined);

  const remove = async (permanently: boolean) => {
    if (!app || deleting) return;
    setDeleting(true);
    const deviceSn = client?.deviceSn ?? "";
    const result = await deleteAppInstance(deviceNow(client), app, permanently);
    setDeleting(false);
    if (result.result === "left") return close();
    tellDeleted(result, titleOf(app), !permanently);
    if (result.result === "failed") return;
    if (result.result === "deleted") {
      patchNasApp(deviceSn, app, { state: "recycled" });
      removeGeneratedAppPreview(deviceSn, app.name);
    }
    close();
    await reload();
  };
  const uninstallAlbum = async () => {
    setDeleting(true);
    try {
      await albumActions.uninstall();
      notify.success(translate("apps:delete.uninstalled"));
      close();
    } catch (error) {
      notify.error(translate("apps:delete.failed", { message: failureReason(error) }), { cause: error });
    } finally {
      setDeleting(false);
    }
  };

  const submission = submissions?.items.find((item) => item.app === app?.name);
  const isMine = app !== undefined && new Set(myPublishedAssets(submissions).values()).has(app.name);
  const isListed = isMine || submission?.listed === true;
  const isReviewed = appStoreSubmitBadge(submission) === "reviewing";

  const edited = dialog?.kind === "edit" ? (app ?? photos) : undefined;
  return [
    (next) => setShown({ dialog: next, deviceSn: client?.deviceSn }),
    <>
      <GeneratedAppLogsDialog
        client={client}
        app={dialog?.kind === "logs" ? app : undefined}
        onClose={close}
        onFix={(broken, log) => {
          // A new chat may take a moment, and one is enough.
          close();
          void fix(client, broken.name, titleOf(broken), log);
        }}
      />
      {dialog?.kind === "grants" && app && client && <AppGrantsDialog client={client} app={app} onClose={close} />}
      <AppUninstallDialog
        kind={photos ? "photos" : "app"}
        name={app ? titleOf(app) : album.name}
        open={dialog?.kind === "delete" && !isUnlisting}
        busy={deleting}
        onClose={close}
        onUninstall={() => void (photos ? uninstallAlbum() : remove(true))}
        onRecycle={photos ? undefined : () => void remove(false)}
        inStore={isListed ? "listed" : isReviewed ? "reviewing" : undefined}
        onUnlist={isMine ? () => setUnlisting(true) : undefined}
      />
      {app && submission && isUnlisting && (
        // The question to delete it comes again after this one.
        <AppStoreAuthorActionDialog
          target={{ action: "unlist", name: titleOf(app), item: submission }}
          onClose={() => setUnlisting(false)}
          onDone={refreshSubmissions}
        />
      )}
      {edited && (
        <AppEditDialog
          key={app ? `${app.name} ${app.created_at}` : "photos"}
          name={app ? titleOf(app) : album.name}
          form={{
            name: app ? titleOf(app) : album.name,
            description: app ? app.description : album.description,
            icon: firstSign(edited.icon_emoji),
            iconImage: edited.icon_image,
          }}
          changesOf={(form) => (app ? diffNasAppEdit(app, form) : diffNativeAppEdit(edited, form, defaults))}
          onClose={close}
          onSave={async (changes) => {
            if (!app) {
              await albumActions.update(changes);
              return true;
            }
            const edited = await editAppInstance(deviceNow(client), app, changes);
            if (edited.result === "left") return false;
            if (edited.result === "saved") patchNasApp(client?.deviceSn ?? "", app, edited.app);
            else notify.info(translate("apps:delete.unknown"));
            await reload();
            return true;
          }}
        />
      )}
    </>,
  ];
}
