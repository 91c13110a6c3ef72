import { type RefObject, useEffect, useRef } from "react";
import type { Fault } from "./failure-texts.ts";

/** Leads to the field that is at fault, with its text chosen so that typing replaces it. */
export function useFaultFocus(fault: Fault | undefined, at: Fault["at"]): RefObject<HTMLInputElement | null> {
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    if (fault?.at !== at) return;
    field.current?.focus();
    field.current?.select();
  }, [fault, at]);
  return field;
}
