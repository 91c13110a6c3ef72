import { useCallback } from "react";
import { cut } from "#shared/cut.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { unsentWords } from "#src/stores/chat/kept/unsent-entry.ts";

const MOST_SHOWN = 100;

/** Asks whether the user really wants to delete a conversation. */
export function useDeletionQuestion(): (conversationId: string, title: string) => Promise<boolean> {
  const { t } = useTranslation("chat");
  const confirm = useConfirm();
  return useCallback(
    (conversationId, title) => {
      const unsent = unsentWords(conversationId).replaceAll(/\s+/g, " ");
      const text = unsent.length > MOST_SHOWN ? `${cut(unsent, MOST_SHOWN).trimEnd()}…` : unsent;
      return confirm({
        title: t("session.deleteQuestion", { title: title || t("newConversation") }),
        description: (
          <>
            {t("session.deleteNote")}
            {text && <span className="block pt-2 wrap-anywhere">{t("session.deleteUnsent", { text })}</span>}
          </>
        ),
        confirmLabel: t("session.delete"),
        cancelLabel: t("session.keep"),
        tone: "destructive",
      });
    },
    [confirm, t],
  );
}
