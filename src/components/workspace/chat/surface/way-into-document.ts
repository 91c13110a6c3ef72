import { useCallback, useEffect, useRef } from "react";
import { takeFocusOnceDrawn } from "#src/components/ui/overlay/focus.ts";
import { homeOf } from "#src/components/ui/overlay/panes.ts";

const homeBeside = () => {
  const panel = document.querySelector("[data-right-workspace]");
  return panel && homeOf(panel);
};

/** Whoever has opened a document beside the chat by key goes on in it. Who has pointed at it stays in the chat. */
export function useWayIntoDocument(): () => void {
  const isPointed = useRef(true);
  useEffect(() => {
    const onClick = ({ detail }: MouseEvent) => void (isPointed.current = detail > 0);
    window.addEventListener("click", onClick, { capture: true });
    return () => window.removeEventListener("click", onClick, { capture: true });
  }, []);
  return useCallback(() => {
    // A panel that covers the chat, or a tab that comes to the front, takes the focus first.
    if (!isPointed.current) requestAnimationFrame(() => takeFocusOnceDrawn(homeBeside));
  }, []);
}
