import { useEffect, useEffectEvent } from "react";
import { askWhile } from "#src/services/page/ask-before-leaving.ts";

/** A browser asks before it leaves a page with words that stand nowhere else yet. */
export function useWordsAtStake(areAtStake: () => boolean): void {
  const look = useEffectEvent(areAtStake);
  useEffect(() => askWhile(() => look()), []);
}
