import { Scope } from "#shared/scope.ts";
import { isEditable } from "#src/utils/editable.ts";
import { listen } from "./listen.ts";

/** A file or link that is let go beside everything that takes such would be opened in place of the application. */
export function refuseStrayFiles(): () => void {
  const life = new Scope();
  const refuse = (event: DragEvent) => {
    const { defaultPrevented, dataTransfer, target } = event;
    if (defaultPrevented || !dataTransfer) return;
    const { types } = dataTransfer;
    // The browser writes a link into a text.
    if (!types.includes("Files") && (!types.includes("text/uri-list") || isEditable(target))) return;
    event.preventDefault();
    dataTransfer.dropEffect = "none";
  };
  listen(life, window, "dragover", refuse);
  listen(life, window, "drop", refuse);
  return () => life.end();
}
