import { useEffect, useEffectEvent } from "react";
import { askWhile } from "#src/services/page/ask-before-leaving.ts";

const forms = new Set<() => boolean>();

/** Whether a form is open whose words stand nowhere else yet. */
export const hasOpenWords = (): boolean => [...forms].some((areAtStake) => areAtStake());

/**
 * A browser asks before it leaves a page with words that stand nowhere else yet, and so does whoever leads to another page
 * of the window, unless `asksItself`.
 */
export function useWordsAtStake(areAtStake: () => boolean, asksItself = false): void {
  const look = useEffectEvent(areAtStake);
  useEffect(() => {
    const form = () => look();
    const end = askWhile(form);
    if (!asksItself) forms.add(form);
    return () => {
      end();
      forms.delete(form);
    };
  }, [asksItself]);
}
