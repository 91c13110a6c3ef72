import { useCallback } from "react";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { useTranslation } from "#src/i18n/index.ts";

/** Asks whether the user really wants to delete a conversation. */
export function useDeletionQuestion(): (title: string) => Promise<boolean> {
  const { t } = useTranslation("chat");
  const confirm = useConfirm();
  return useCallback(
    (title) =>
      confirm({
        title: t("session.deleteQuestion", { title: title || t("newConversation") }),
        description: t("session.deleteNote"),
        confirmLabel: t("session.delete"),
        cancelLabel: t("session.keep"),
        tone: "destructive",
      }),
    [confirm, t],
  );
}
