import { useTranslation } from "#src/i18n/index.ts";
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

/** Stops the page when its session has ended, found by whatever request came first, and leads to signing in. */
export function SessionExpiredGuard() {
  const { t } = useTranslation("auth");
  const expired = useAuthStore(({ sessionExpired }) => sessionExpired);
  const signInAgain = useAuthStore(({ acknowledgeSessionExpired }) => acknowledgeSessionExpired);
  return (
    <AlertDialog open={expired}>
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
