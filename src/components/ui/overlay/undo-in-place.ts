import { isEditable } from "#src/utils/editable.ts";
import { DIALOG_SELECTOR } from "./focus.ts";

/**
 * Browsers keep one list of edits for the whole page. Undo in a search field that is empty would take back what was
 * written in another field, even behind a dialog, and the next keys would go there.
 */
export function keepUndoInPlace(): () => void {
  const onEdit = (event: InputEvent) => {
    if (event.inputType !== "historyUndo" && event.inputType !== "historyRedo") return;
    const { target: edited } = event;
    const { activeElement: holder } = document;
    if (!(edited instanceof Element) || !holder || edited.contains(holder)) return;
    if (isEditable(holder) || holder.closest(DIALOG_SELECTOR) !== edited.closest(DIALOG_SELECTOR))
      event.preventDefault();
  };
  window.addEventListener("beforeinput", onEdit, true);
  return () => window.removeEventListener("beforeinput", onEdit, true);
}
