import { lastingAction, type Notice, showNotice, tellUser, waitingRow } from "./notices.ts";
import { hasRail, letWait, type Waiting } from "./waiting.ts";

type WaitingNotice = Omit<Notice, "duration" | "says" | "closeButton" | "cause"> & {
  id: string;
  kind?: Waiting["kind"];
  /** The same in a few words, for the rail. */
  row?: () => string;
};

/** Long enough to read it and to decide. */
const ASKED_FOR_MS = 15_000;

/**
 * Tells of what waits for the user, for a notice's usual time. It stays as a row in the rail, which brings the notice back,
 * until the user has used its button or closed it; without a button, until it was read. A window without a rail keeps the
 * notice.
 */
export function tellWaiting(
  sign: "info" | "warning" | "error",
  says: () => string,
  { kind = "trouble", row = says, ...notice }: WaitingNotice,
): void {
  const { id, action, onDismiss } = notice;
  if (!hasRail()) return tellUser(sign, says, { ...notice, duration: Infinity, closeButton: true });
  const answered =
    (then?: () => void): (() => void) =>
    () => {
      waitingRow.forget(id);
      then?.();
    };
  const tell = (duration?: number) =>
    showNotice(sign, says, {
      ...notice,
      ...(duration && { duration }),
      ...(action && { action: lastingAction(() => action.label, answered(action.onClick)) }),
      closeButton: true,
      onDismiss: answered(onDismiss),
    });
  letWait({
    id,
    kind,
    says: row,
    onChoose: () => {
      if (!action) waitingRow.forget(id);
      tell(ASKED_FOR_MS);
    },
  });
  tell();
}
