import { useRef, useState } from "react";
import { useIsThere } from "#src/hooks/use-is-there.ts";
import { desktop } from "#src/utils/desktop.ts";
import { standingNow } from "#src/utils/session/index.ts";
import { isRetryable, type ShownUpdates, useDesktopUpdateSnapshot } from "./desktop-update.ts";

/** How a check that the user asked for went. */
export type ManualCheck = "idle" | "checking" | "error";

export type UpdateFlow = {
  updates: ShownUpdates;
  manualCheck: ManualCheck;
  /** A download is being started, and the host hasn't said so yet. */
  isStarting: boolean;
  isDialogOpen: boolean;
  closeDialog: () => void;
  checkForUpdates: () => void;
  handleStartUpdate: () => void;
};

/** What the user does about updates. An answer counts only for the account and page that asked. */
export function useUpdateFlow(): UpdateFlow {
  const updates = useDesktopUpdateSnapshot();
  const { app } = updates;
  const [manualCheck, setManualCheck] = useState<ManualCheck>("idle");
  // It starts with what was offered; as soon as the host reports another phase, that says how it goes on.
  const [startedFrom, setStartedFrom] = useState<string>();
  if (startedFrom !== undefined && startedFrom !== app.phase) setStartedFrom(undefined);
  const [isDialogOpen, setDialogOpen] = useState(false);
  const isChecking = useRef(false);
  const isThere = useIsThere();

  const checkForUpdates = () => {
    setDialogOpen(true);
    if (app.phase === "downloading" || app.phase === "downloaded") return setManualCheck("idle");
    if (isChecking.current) return;
    const check = desktop()?.checkForAppUpdate;
    if (!check) return setManualCheck("error");
    isChecking.current = true;
    setManualCheck("checking");
    const { take } = standingNow(isThere);
    const settle = (outcome: ManualCheck) => {
      isChecking.current = false;
      take(outcome, setManualCheck);
    };
    check().then(
      ({ phase }) => settle(phase === "idle" || phase === "unsupported" ? "error" : "idle"),
      () => settle("error"),
    );
  };

  const handleStartUpdate = () => {
    setManualCheck("idle");
    const download = desktop()?.downloadAppUpdate;
    if (!download || !(app.phase === "available" || isRetryable(app))) return setDialogOpen(true);
    setDialogOpen(false);
    setStartedFrom(app.phase);
    const { isOver } = standingNow(isThere);
    const failed = () => {
      if (isOver()) return;
      setStartedFrom(undefined);
      setDialogOpen(true);
    };
    download().then(({ phase }) => phase === "error" && failed(), failed);
  };

  return {
    updates,
    manualCheck,
    isStarting: startedFrom !== undefined,
    isDialogOpen,
    closeDialog: () => setDialogOpen(false),
    checkForUpdates,
    handleStartUpdate,
  };
}
