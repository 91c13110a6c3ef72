import { isDetachedChat } from "#src/utils/desktop.ts";
import { deleteOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

/** A chat in a window of its own has nothing beside it, and must not touch what belongs to the main window. */
export const hasRightWorkspace = (): boolean => !isDetachedChat();

/** Whoever leaves the chats leaves what stood beside them. */
export function forgetWorkspaces(): void {
  if (hasRightWorkspace()) deleteOwnedRecord(STORAGE_KEYS.rightWorkspaces);
}
