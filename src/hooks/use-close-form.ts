import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { t } from "#src/i18n/connections.ts";
import { useWordsAtStake } from "./use-words-at-stake.ts";

/** Closes a form. Words that would go with it are asked about first, by a browser also before it leaves the page. */
export function useCloseForm(hasWords: () => boolean, onClose: () => void): () => void {
  const confirm = useConfirm();
  useWordsAtStake(hasWords);
  const close = async () => {
    if (!hasWords()) return onClose();
    const title = t("connections:atHome.leave.title");
    if (await confirm({ title, confirmLabel: t("connections:atHome.leave.yes"), tone: "destructive" })) onClose();
  };
  return () => void close();
}
