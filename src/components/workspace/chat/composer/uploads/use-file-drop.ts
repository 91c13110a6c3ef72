import { type RefObject, useEffect, useEffectEvent, useState } from "react";
import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";

/** Files may be dropped anywhere on the chat. Answers whether some are held over it. */
export function useFileDrop(
  composer: RefObject<HTMLElement | null>,
  canTake: boolean,
  onFiles: (dropped: DataTransfer) => void,
): boolean {
  const [isOver, setOver] = useState(false);
  const onDrag = useEffectEvent((event: DragEvent, area: HTMLElement) => {
    const { type, dataTransfer, relatedTarget } = event;
    if (type === "dragleave") {
      if (!(relatedTarget instanceof Node && area.contains(relatedTarget))) setOver(false);
      return;
    }
    // What lies within may have uses of its own for them.
    if (event.defaultPrevented || !canTake || !dataTransfer?.types.includes("Files")) return;
    event.preventDefault();
    setOver(type === "dragover");
    if (type === "drop") onFiles(dataTransfer);
  });
  useEffect(() => {
    const area = composer.current?.closest<HTMLElement>("[data-chat-panel]") ?? composer.current;
    if (!area) return;
    const life = new Scope();
    for (const type of ["dragover", "dragleave", "drop"] as const)
      listen(life, area, type, (event) => onDrag(event, area));
    return () => life.end();
  }, [composer]);
  return isOver && canTake;
}
