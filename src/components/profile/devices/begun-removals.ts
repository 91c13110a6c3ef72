import { useEffect } from "react";
import { finishBegunRemovals } from "#src/stores/device-unbind/index.ts";

/** A window that was closed in the midst of a removal may have left something of the device. */
export function BegunRemovals(): null {
  useEffect(() => void finishBegunRemovals(), []);
  return null;
}
