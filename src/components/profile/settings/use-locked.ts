import { use, useEffect } from "react";
import { SettingsExitGuardContext } from "#src/components/ui/settings/page-header.ts";

/** Keeps the user on the page while something is being made there whose answer they must see. */
export function useLocked(isLocked: boolean): void {
  const report = use(SettingsExitGuardContext);
  useEffect(() => {
    if (!isLocked) return undefined;
    report?.({ dirty: false, locked: true });
    return () => report?.({ dirty: false, locked: false });
  }, [report, isLocked]);
}
