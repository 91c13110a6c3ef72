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
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/apps.ts";

type AppUninstallDialogProps = {
  kind: "app" | "photos";
  name: string;
  open: boolean;
  busy: boolean;
  onClose: () => void;
  /** For good. */
  onUninstall: () => void;
  /** Absent where there is no recycle bin for it. */
  onRecycle?: (() => void) | undefined;
  /** Where others have it, or may get it. Deleting it here changes nothing there. */
  inStore?: "listed" | "reviewing" | undefined;
  /** Only its author can take it out of the store. */
  onUnlist?: (() => void) | undefined;
};

/** Where an app is to go. */
export function AppUninstallDialog({
  kind,
  name,
  open,
  busy,
  onClose,
  onUninstall,
  onRecycle,
  inStore,
  onUnlist,
}: AppUninstallDialogProps) {
  const { t } = useTranslation(["common", "apps"]);
  const isAlbum = kind === "photos";
  return (
    <AlertDialog open={open} onOpenChange={(next) => !next && !busy && onClose()}>
      <AlertDialogContent aria-busy={busy} className="max-w-105">
        <AlertDialogHeader>
          <AlertDialogStatus status="warning" />
          <AlertDialogTitle>{t("apps:delete.question")}</AlertDialogTitle>
          <AlertDialogDescription>
            {t(isAlbum ? "apps:delete.confirmPhotos" : "apps:delete.confirm", { name })}
            {inStore && ` ${t(inStore === "listed" ? "apps:delete.inStore" : "apps:delete.inReview")}`}
          </AlertDialogDescription>
        </AlertDialogHeader>
        <div className="grid gap-2">
          {onUnlist && (
            <Choice
              label={t("apps:delete.unlistFirst")}
              hint={t("apps:storeSubmit.author.unlistBody")}
              disabled={busy}
              onClick={onUnlist}
            />
          )}
          <Choice
            label={t("apps:delete.trash")}
            hint={t(isAlbum ? "apps:delete.trashHintPhotos" : "apps:delete.trashHint")}
            disabled={busy || !onRecycle}
            onClick={onRecycle}
          />
          <Choice
            danger={!isAlbum}
            label={t(isAlbum ? "apps:delete.directPhotos" : "apps:delete.direct")}
            hint={t(isAlbum ? "apps:delete.directHintPhotos" : "apps:delete.directHint")}
            disabled={busy}
            onClick={onUninstall}
          />
        </div>
        <AlertDialogFooter>
          <AlertDialogCancel disabled={busy}>{t("cancel")}</AlertDialogCancel>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}

type ChoiceProps = {
  label: string;
  hint: string;
  danger?: boolean;
  disabled: boolean;
  onClick: (() => void) | undefined;
};

const Choice = ({ label, hint, danger = false, disabled, onClick }: ChoiceProps) => (
  <AgreeButton
    variant="outline"
    size="auto"
    disabled={disabled}
    className="w-full flex-col items-start gap-0 px-3.5 py-2.5 whitespace-normal"
    onClick={onClick}
  >
    <span className={cn(danger && "text-error")}>{label}</span>
    <span className="text-left text-footnote font-normal text-secondary">{hint}</span>
  </AgreeButton>
);
