import { useRef, useState } from "react";
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogStatus,
  AlertDialogTitle,
} from "#src/components/ui/alert-dialog.tsx";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { t as translate, useTranslation } from "#src/i18n/apps.ts";
import { authorTakeDownStoreAsset, cancelStoreSubmission } from "#src/services/app-store/author.ts";
import { cloudErrorCode } from "#src/services/app-store/orders.ts";
import type { AppStoreSubmissionItem } from "#src/services/local-server/domains/store-submission-records.ts";
import { SessionBoundaryError, standingNow } from "#src/utils/session/index.ts";

export type AuthorAction = "withdraw" | "unlist";
export type AuthorTarget = { action: AuthorAction; name: string; item: AppStoreSubmissionItem };

export function failureText(action: AuthorAction, code: string): string {
  if (action === "withdraw")
    return translate(
      code === "STR0004" ? "apps:storeSubmit.author.withdrawTooLate" : "apps:storeSubmit.author.withdrawFailed",
    );
  return translate(code === "STR0001" ? "apps:storeSubmit.author.unlistGone" : "apps:storeSubmit.author.unlistFailed");
}

type AppStoreAuthorActionDialogProps = {
  target: AuthorTarget | undefined;
  onClose: () => void;
  onDone: () => Promise<void>;
};

/** Takes back what the user has handed in, or what stands in the store. */
export function AppStoreAuthorActionDialog({ target, onClose, onDone }: AppStoreAuthorActionDialogProps) {
  const { t } = useTranslation(["common", "apps"]);
  const [busy, setBusy] = useState(false);
  const running = useRef(false);
  const action = target?.action ?? "withdraw";
  const confirm = async () => {
    if (!target || running.current) return;
    const { isOver } = standingNow();
    const { item } = target;
    running.current = true;
    setBusy(true);
    const failure = await (
      action === "withdraw"
        ? cancelStoreSubmission(item.submission_id)
        : authorTakeDownStoreAsset(item.asset_id, item.current_release_id)
    ).then(
      () => undefined,
      (error: unknown) => ({ error }),
    );
    running.current = false;
    setBusy(false);
    if (isOver() || failure?.error instanceof SessionBoundaryError) return;
    if (failure) {
      console.warn("[app-store-submit] author action failed:", failure.error);
      notify.error(failureText(action, cloudErrorCode(failure.error)));
    } else
      notify.success(
        translate(action === "withdraw" ? "apps:storeSubmit.author.withdrawn" : "apps:storeSubmit.author.unlisted"),
      );
    onClose();
    await onDone();
  };
  return (
    <AlertDialog open={target !== undefined} onOpenChange={(open) => !open && !busy && onClose()}>
      <AlertDialogContent appearance="standard" aria-busy={busy}>
        <AlertDialogHeader>
          <AlertDialogStatus status="warning" />
          <AlertDialogTitle>
            {t(`apps:storeSubmit.author.${action}Title`, { name: target?.name ?? "" })}
          </AlertDialogTitle>
          <AlertDialogDescription>{t(`apps:storeSubmit.author.${action}Body`)}</AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter layout="stacked">
          <AlertDialogCancel disabled={busy}>{t("cancel")}</AlertDialogCancel>
          <AgreeButton
            question={`${action} ${target?.name}`}
            variant="destructive"
            size="dialog"
            busy={busy}
            onClick={() => void confirm()}
          >
            {t(`apps:storeSubmit.author.${action}Confirm`)}
          </AgreeButton>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
