import { type RefObject, useLayoutEffect, useRef } from "react";
import type { Fault } from "./failure-texts.ts";

/** Leads to the field that is at fault. Typing replaces its text, or goes on where only the end is missing. */
export function useFaultFocus(fault: Fault | undefined, at: Fault["at"]): RefObject<HTMLInputElement | null> {
  const field = useRef<HTMLInputElement>(null);
  // With the text that says so: who types on at once would write into what is selected only then.
  useLayoutEffect(() => {
    const input = field.current;
    if (fault?.at !== at || !input) return;
    input.focus();
    // A field without a limit has -1.
    if (input.value.length >= input.maxLength) input.select();
  }, [fault, at]);
  return field;
}
