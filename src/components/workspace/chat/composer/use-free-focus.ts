import { useEffectEvent, useLayoutEffect } from "react";

/**
 * An editor that appears takes the keyboard's focus if nothing has it. It may stand in the place of one that had it, and a
 * moment later the page would give the focus to something else.
 */
export function useFreeFocus(focus: () => void): void {
  const onAppear = useEffectEvent(() => {
    if (document.activeElement === document.body) focus();
  });
  useLayoutEffect(() => onAppear(), []);
}
