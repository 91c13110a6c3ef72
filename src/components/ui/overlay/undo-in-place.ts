import { DIALOG_SELECTOR } from "./focus.ts";

/**
 * Browsers keep one list of edits for the whole page. Undo in a dialog's field that is empty would take back what was
 * written behind the dialog, and the next keys would go there.
 */
export function keepUndoInPlace(): () => void {
  const onEdit = (event: InputEvent) => {
    if (event.inputType !== "historyUndo" && event.inputType !== "historyRedo") return;
    const dialog = document.activeElement?.closest(DIALOG_SELECTOR);
    if (dialog && event.target instanceof Node && !dialog.contains(event.target)) event.preventDefault();
  };
  window.addEventListener("beforeinput", onEdit, true);
  return () => window.removeEventListener("beforeinput", onEdit, true);
}
