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
import { takeFocus } from "#src/components/ui/overlay/focus.ts";
import { useTranslation } from "#src/i18n/agent.ts";

type UnsavedChangesDialogProps = {
  open: boolean;
  saving: boolean;
  onSaveExit: () => void;
  onDiscard: () => void;
  onCancel: () => void;
  /** Where the user was writing. */
  returnFocus: () => HTMLElement | null;
};

/** What becomes of the words that the user leaves behind. */
export function UnsavedChangesDialog(props: UnsavedChangesDialogProps) {
  const { open, saving, onSaveExit, onDiscard, onCancel, returnFocus } = props;
  const { t } = useTranslation(["agent", "common"]);
  const stay = (event: { preventDefault: () => void }, go: () => void) => {
    // The dialog waits for the answer of the device.
    event.preventDefault();
    go();
  };
  return (
    <AlertDialog open={open} onOpenChange={(next) => !next && !saving && onCancel()}>
      <AlertDialogContent
        appearance="standard"
        onCloseAutoFocus={(event) => {
          if (takeFocus(returnFocus())) event.preventDefault();
        }}
      >
        <AlertDialogHeader>
          <AlertDialogStatus status="warning" />
          <AlertDialogTitle>{t("guard.unsavedTitle")}</AlertDialogTitle>
          <AlertDialogDescription>{t("guard.unsavedMessage")}</AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter layout="stacked">
          <AlertDialogCancel disabled={saving}>{t("common:cancel")}</AlertDialogCancel>
          <AlertDialogAction tone="danger" disabled={saving} onClick={onDiscard}>
            {t("guard.discard")}
          </AlertDialogAction>
          <AlertDialogAction disabled={saving} onClick={(event) => stay(event, onSaveExit)}>
            {t(saving ? "config.saving" : "guard.saveAndExit")}
          </AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
