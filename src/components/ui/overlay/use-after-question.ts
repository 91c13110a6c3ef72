import { useState, useSyncExternalStore } from "react";
import { isQuestionOpen, onOverlayChange } from "./overlay-stack.ts";

/**
 * Whether something that is asked for may open by now. What comes by itself waits until a question is answered: the question
 * keeps focus and pointer, so a press on what covers it would answer it unseen. What is open already stays.
 */
export function useAfterQuestion(wanted: boolean): boolean {
  const [isOpen, setOpen] = useState(false);
  const hasToWait = useSyncExternalStore(onOverlayChange, () => wanted && !isOpen && isQuestionOpen());
  const open = wanted && !hasToWait;
  if (open !== isOpen) setOpen(open);
  return open;
}
