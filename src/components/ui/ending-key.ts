import type { KeyboardEvent } from "react";
import { isComposing } from "#src/utils/composing.ts";

/**
 * For a field that is open for one name: Enter keeps what was written, Escape doesn't. The key ends there, or the same
 * press would also hit what has the focus next.
 */
export function endingKey(event: KeyboardEvent): "keep" | "drop" | undefined {
  if (isComposing(event.nativeEvent) || (event.key !== "Enter" && event.key !== "Escape")) return undefined;
  event.preventDefault();
  event.stopPropagation();
  return event.key === "Enter" ? "keep" : "drop";
}
