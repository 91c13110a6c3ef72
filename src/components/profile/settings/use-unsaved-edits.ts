import { use, useEffect } from "react";
import { flushSync } from "react-dom";
import { SettingsExitGuardContext } from "#src/components/ui/settings/page-header.ts";

const nothing = { dirty: false, locked: false };

/** Asks before the page is left with edits. The result leaves it once they are saved, without a question. */
export function useUnsavedEdits(dirty: boolean): (go: () => void) => void {
  const report = use(SettingsExitGuardContext);
  useEffect(() => {
    report?.({ dirty, locked: false });
    return () => report?.(nothing);
  }, [report, dirty]);
  return (go) => {
    flushSync(() => report?.(nothing));
    go();
  };
}
