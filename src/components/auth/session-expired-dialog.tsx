import { useTranslation } from "#src/i18n/auth.ts";
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogStatus,
  AlertDialogTitle,
} from "#src/components/ui/alert-dialog.tsx";
import { useAuthStore } from "#src/stores/auth/index.ts";

export function SessionExpiredDialog({ open }: { open: boolean }) {
  const { t } = useTranslation("auth");
  const signInAgain = useAuthStore(({ acknowledgeSessionExpired }) => acknowledgeSessionExpired);
  return (
    <AlertDialog open={open}>
      <AlertDialogContent appearance="standard" onEscapeKeyDown={(event) => event.preventDefault()}>
        <AlertDialogHeader>
          <AlertDialogStatus status="info" />
          <AlertDialogTitle>{t("sessionExpired.title")}</AlertDialogTitle>
          <AlertDialogDescription>{t("sessionExpired.desc")}</AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogAction onClick={signInAgain}>{t("sessionExpired.goSignIn")}</AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
