import { Scope } from "#shared/scope.ts";
import { hasLongLine } from "#src/utils/long-line.ts";
import { listen } from "./listen.ts";

/** A very long line that comes into a text field goes on to the right. The browser would lay it out before `input`. */
export function keepLongLines(): () => void {
  const life = new Scope();
  listen(life, document, "beforeinput", ({ target, data }) => {
    if (target instanceof HTMLTextAreaElement && hasLongLine(data ?? "")) target.style.whiteSpace = "pre";
  });
  listen(life, document, "input", ({ target }) => {
    if (target instanceof HTMLTextAreaElement && target.style.whiteSpace && !hasLongLine(target.value))
      target.style.removeProperty("white-space");
  });
  return () => life.end();
}
