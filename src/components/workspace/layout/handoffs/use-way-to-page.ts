import { closeFeedback } from "#src/components/feedback/open-feedback.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { hasOpenWords } from "#src/hooks/use-words-at-stake.ts";
import { t } from "#src/i18n/profile.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";

/**
 * For who comes from outside of the window, where nobody sees that a form is being filled in: asks about its words, and
 * closes what would hide the page. False when the user stays.
 */
export function useWayToPage(): () => Promise<boolean> {
  const confirm = useConfirm();
  return async () => {
    const mayGo =
      !hasOpenWords() ||
      (await confirm({
        title: t("profile:leaveEdits.title"),
        description: t("profile:leaveEdits.text"),
        confirmLabel: t("profile:leaveEdits.leave"),
        cancelLabel: t("profile:leaveEdits.stay"),
        tone: "destructive",
      }));
    if (!mayGo) return false;
    closeFeedback();
    useWorkspaceStore.getState().closeAgentConfigModal();
    return true;
  };
}
