import { Scope } from "#shared/scope.ts";
import { listen } from "./listen.ts";

/** A file that is let go beside everything that takes files would be opened in place of the application. */
export function refuseStrayFiles(): () => void {
  const life = new Scope();
  const refuse = (event: DragEvent) => {
    if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "none";
  };
  listen(life, window, "dragover", refuse);
  listen(life, window, "drop", refuse);
  return () => life.end();
}
