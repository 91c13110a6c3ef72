import { closeFeedback } from "#src/components/feedback/open-feedback.ts";
import { useConfirm, useDeclineAll } from "#src/components/ui/confirm/confirm.tsx";
import { hasOpenWords } from "#src/hooks/use-words-at-stake.ts";
import { t } from "#src/i18n/profile.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { newestQuestion } from "#src/utils/session/index.ts";

let asked: Promise<boolean> | undefined;
const wishes = newestQuestion();

/**
 * For who comes from outside of the window, where nobody sees that a form is being filled in: asks about its words, and
 * closes what would hide the page. False when the user stays, or has wished to go elsewhere since: however many wishes there
 * are, there is one question, and the last one counts.
 */
export function useWayToPage(): () => Promise<boolean> {
  const confirm = useConfirm();
  const declineAll = useDeclineAll();
  return () =>
    wishes.ask(async (isNewest) => {
      // "Delete this chat?" would stand over another one, maybe of another device.
      if (!asked) declineAll();
      if (hasOpenWords()) {
        asked ??= confirm({
          title: t("profile:leaveEdits.title"),
          description: t("profile:leaveEdits.text"),
          confirmLabel: t("profile:leaveEdits.leave"),
          cancelLabel: t("profile:leaveEdits.stay"),
          tone: "destructive",
        }).finally(() => (asked = undefined));
        if (!(await asked) || !isNewest()) return false;
      }
      closeFeedback();
      useWorkspaceStore.getState().closeAgentConfigModal();
      return true;
    });
}
