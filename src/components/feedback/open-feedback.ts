import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/index.ts";

/** Asks the user what went wrong. The dialog isn't built yet. */
export function openFeedback(): void {
  notify.info(t("notBuiltYet"));
}
