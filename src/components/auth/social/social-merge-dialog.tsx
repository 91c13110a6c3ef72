import type { MouseEvent } from "react";
import { useTranslation } from "#src/i18n/auth.ts";
import { Trans } from "#src/i18n/trans.ts";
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

type SocialMergeDialogProps = {
  open: boolean;
  socialEmail?: string | undefined;
  /** Tells the account apart from others of the same person. */
  relatedUserId?: string | undefined;
  loading: boolean;
  onConfirm: () => void;
  onCancel: () => void;
};

/** An account with the provider's address exists already; merging needs its owner's word. */
export function SocialMergeDialog(props: SocialMergeDialogProps) {
  const { open, socialEmail, relatedUserId, loading, onConfirm, onCancel } = props;
  const { t } = useTranslation(["auth", "common"]);
  const confirm = (event: MouseEvent) => {
    // It stays open while the accounts are merged.
    event.preventDefault();
    onConfirm();
  };
  return (
    <AlertDialog open={open} onOpenChange={(next) => !next && onCancel()}>
      <AlertDialogContent appearance="standard">
        <AlertDialogHeader>
          <AlertDialogStatus status="info" />
          <AlertDialogTitle>{t("socialMerge.title")}</AlertDialogTitle>
          <AlertDialogDescription>
            <Trans
              ns="auth"
              i18nKey="socialMerge.body"
              values={{
                email: socialEmail ?? t("socialMerge.emailFallback"),
                suffix: relatedUserId ? t("socialMerge.userIdSuffix", { id: relatedUserId }) : "",
              }}
              components={{ strong: <strong className="font-medium text-primary" /> }}
            />
          </AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel disabled={loading}>{t("common:cancel")}</AlertDialogCancel>
          <AlertDialogAction disabled={loading} onClick={confirm}>
            {t(loading ? "socialMerge.merging" : "socialMerge.confirmMerge")}
          </AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
