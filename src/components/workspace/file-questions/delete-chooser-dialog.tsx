import { useEffect, useState } from "react";
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from "#src/components/ui/alert-dialog.tsx";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { inOneText } from "#src/utils/sentences.ts";
import { useDeleteChooserStore } from "#src/stores/device-files/delete-chooser.ts";

/** Whether files go into the recycle bin, from which they can be taken back, or for good. */
export function DeleteChooserDialog() {
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const { request, dismiss } = useDeleteChooserStore();
  // It goes with the list below it: another device or account would have it over files that it isn't about.
  useEffect(() => {
    const end = useConnectionStore.subscribe(({ targetSn }, before) => targetSn !== before.targetSn && dismiss());
    return () => {
      end();
      dismiss();
    };
  }, [dismiss]);
  const [shown, setShown] = useState(request);
  if (request && request !== shown) setShown(request);
  const { count = 1, name, isInUse, onTrash, onDelete } = shown ?? {};
  const answer = (act: (() => void) | undefined) => {
    if (!request) return;
    dismiss();
    act?.();
  };
  return (
    <AlertDialog open={request !== null} onOpenChange={(next) => !next && dismiss()}>
      <AlertDialogContent appearance="standard" className="max-w-110">
        <AlertDialogHeader>
          <AlertDialogTitle>
            {name === undefined ? t("deleteChooser.title", { count }) : t("deleteChooser.titleNamed", { name })}
          </AlertDialogTitle>
          <AlertDialogDescription>
            {inOneText(t("deleteChooser.description"), isInUse && t("inUse.text"))}
          </AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel>{common("cancel")}</AlertDialogCancel>
          <AgreeButton variant="outline" size="dialog" className="text-error" onClick={() => answer(onDelete)}>
            {t("deleteChooser.forGood")}
          </AgreeButton>
          <AgreeButton size="dialog" onClick={() => answer(onTrash)}>
            {t("deleteChooser.trash")}
          </AgreeButton>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
