import { use, useEffect } from "react";
import { flushSync } from "react-dom";
import { SettingsExitGuardContext } from "#src/components/ui/settings/page-header.ts";
import { useIsThere } from "#src/hooks/use-is-there.ts";

const nothing = { dirty: false, locked: false };

/** Asks before the page is left with edits. The result leaves it once they are saved, without a question. */
export function useUnsavedEdits(dirty: boolean): (go: () => void) => void {
  const report = use(SettingsExitGuardContext);
  useEffect(() => {
    report?.({ dirty, locked: false });
    return () => report?.(nothing);
  }, [report, dirty]);
  const isThere = useIsThere();
  return (go) => {
    // Whoever has left meanwhile may be editing something else.
    if (!isThere()) return;
    flushSync(() => report?.(nothing));
    go();
  };
}
