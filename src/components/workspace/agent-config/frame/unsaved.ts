import { createContext, useContext, useEffect, useEffectEvent } from "react";
import { useWordsAtStake } from "#src/hooks/use-words-at-stake.ts";

/** What a page knows of the words that the user hasn't saved yet. */
export type Unsaved = {
  isDirty: () => boolean;
  /** False when something couldn't be saved. */
  save: () => Promise<boolean>;
};

/** Takes the unsaved words of the page that is open, and answers the function that withdraws them. */
export const UnsavedContext = createContext<((unsaved: Unsaved) => () => void) | null>(null);

/** Whoever leaves the page is asked about words that aren't saved yet. */
export function useUnsaved({ isDirty, save }: Unsaved): void {
  const register = useContext(UnsavedContext);
  const onAsk = useEffectEvent(isDirty);
  const onSave = useEffectEvent(save);
  useWordsAtStake(isDirty);
  useEffect(() => register?.({ isDirty: () => onAsk(), save: () => onSave() }), [register]);
}
