import { useState } from "react";
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogStatus,
  AlertDialogTitle,
} from "#src/components/ui/alert-dialog.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { RecycleEntry } from "#src/services/local-server/domains/recycle.ts";

export type RecycleConfirm = { kind: "empty" } | { kind: "purge"; ids: readonly RecycleEntry["id"][]; name?: string };

type RecycleDialogsProps = {
  confirm: RecycleConfirm | null;
  busy: boolean;
  onConfirmChange: (confirm: null) => void;
  onConfirmEmpty: () => void;
  onConfirmPurge: (ids: readonly RecycleEntry["id"][]) => void;
};

/** Asks before something is gone for good, and stays until it is. */
export function RecycleContextDialogs(props: RecycleDialogsProps) {
  const { confirm, busy, onConfirmChange, onConfirmEmpty, onConfirmPurge } = props;
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const [shown, setShown] = useState(confirm);
  if (confirm && confirm !== shown) setShown(confirm);
  const isEmptying = shown?.kind === "empty";
  const name = shown?.kind === "purge" ? shown.name : undefined;
  return (
    <AlertDialog open={confirm !== null} onOpenChange={(open) => !open && !busy && onConfirmChange(null)}>
      <AlertDialogContent appearance="standard">
        <AlertDialogHeader>
          <AlertDialogStatus status="warning" />
          <AlertDialogTitle>
            {t(isEmptying ? "recycle.confirmEmptyTitle" : "recycle.confirmPurgeTitle")}
          </AlertDialogTitle>
          <AlertDialogDescription>
            {isEmptying
              ? t("recycle.confirmEmptyMessage")
              : name === undefined
                ? t("recycle.confirmPurgeMessage")
                : t("recycle.confirmPurgeNamed", { name })}
          </AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel disabled={busy}>{common("cancel")}</AlertDialogCancel>
          <AlertDialogAction
            tone="danger"
            disabled={busy}
            onClick={(event) => {
              event.preventDefault();
              if (confirm?.kind === "empty") onConfirmEmpty();
              if (confirm?.kind === "purge") onConfirmPurge(confirm.ids);
            }}
          >
            {t("recycle.purge")}
          </AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
