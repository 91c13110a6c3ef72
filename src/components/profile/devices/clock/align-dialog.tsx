import {
  AlertDialog,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogStatus,
  AlertDialogTitle,
} from "#src/components/ui/alert-dialog.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/deviceSettings.ts";

export type TimezoneAlignProps = {
  open: boolean;
  /** Tasks that still run by the former clock. */
  count: number;
  busy: boolean;
  onAlignAll: () => void;
  onKeepAll: () => void;
  onViewTasks: () => void;
  onOpenChange: (open: boolean) => void;
};

/** After the device's clock was set: what becomes of the tasks that were planned by the one before. */
export function TimezoneAlignDialog({ open, count, busy, onOpenChange, ...answers }: TimezoneAlignProps) {
  const { t } = useTranslation("deviceSettings");
  return (
    <AlertDialog open={open} onOpenChange={onOpenChange}>
      <AlertDialogContent appearance="standard">
        <AlertDialogHeader>
          <AlertDialogStatus status="info" />
          <AlertDialogTitle>{t("timezone.alignTitle")}</AlertDialogTitle>
          <AlertDialogDescription>{t("timezone.alignDetected", { count })}</AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter layout="stacked">
          <Button variant="ghost" size="dialog" disabled={busy} onClick={answers.onViewTasks}>
            {t("timezone.viewCron")}
          </Button>
          <Button variant="outline" size="dialog" disabled={busy} onClick={answers.onKeepAll}>
            {t("timezone.keepOriginal")}
          </Button>
          <Button size="dialog" busy={busy} onClick={answers.onAlignAll}>
            {t(busy ? "timezone.aligning" : "timezone.alignAll")}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
