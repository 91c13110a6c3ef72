import { use, useEffect, useState } from "react";
import { useStore } from "zustand";
import { SettingsExitGuardContext } from "#src/components/ui/settings/page-header.ts";
import type { ChangeState, ProvenChange } from "#src/stores/account-security/index.ts";

/** What is being made mustn't be left before its answer is there. */
const decisive = ["new-password", "target-code", "confirm"];

/** A change of the account on its page. */
export function useChange<Change extends ProvenChange>(find: () => Change): [Change, ChangeState] {
  const [change] = useState(find);
  const state = useStore(change.state);
  const report = use(SettingsExitGuardContext);
  const locked = state.busy && decisive.includes(state.step);
  useEffect(() => report?.({ dirty: false, locked }), [report, locked]);
  useEffect(() => {
    change.open();
    return () => {
      change.leave();
      report?.({ dirty: false, locked: false });
    };
  }, [change, report]);
  return [change, state];
}
