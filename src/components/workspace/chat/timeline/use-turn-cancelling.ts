import { useSyncExternalStore } from "react";
import { isTurnCancelling, subscribeTurnCancelling } from "#src/stores/chat/endings/cancelling.ts";
import type { ChatViewScope } from "#src/stores/chat/view-state/scope.ts";

const nothingChanges = () => () => {};

/** Whether Stop was pressed for the turn and it hasn't ended yet. */
export function useTurnCancelling(
  turnId: string | undefined,
  scope: ChatViewScope | undefined,
  active: boolean,
): boolean {
  const watched = active && scope ? turnId : undefined;
  return useSyncExternalStore(watched ? subscribeTurnCancelling : nothingChanges, () =>
    watched ? isTurnCancelling(watched) : false,
  );
}
