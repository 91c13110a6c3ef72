import { useCallback } from "react";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { inOneText } from "#src/utils/sentences.ts";
import { signOutNotes } from "#src/utils/session/sign-out-notes.ts";

/** Signs out once the user has confirmed it. */
export function useSignOut(): () => Promise<void> {
  const { t } = useTranslation("auth");
  const confirm = useConfirm();
  return useCallback(async () => {
    const isSure = await confirm({
      title: t("signOut.title"),
      description: inOneText(t("signOut.text"), ...signOutNotes.all()),
      confirmLabel: t("signOut.action"),
      cancelLabel: t("signOut.stay"),
    });
    if (!isSure) return;
    await useAuthStore
      .getState()
      .logout()
      .catch(() => notify.error(t("signOut.failed")));
  }, [t, confirm]);
}
