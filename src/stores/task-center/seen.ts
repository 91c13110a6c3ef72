import { dictionary, text } from "#shared/readers.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import type { CenterTask } from "./records.ts";

export type SeenStatuses = Readonly<Record<string, string>>;

/** How each transfer stood when the user looked at them last. */
export function loadSeenTransferStatuses(): SeenStatuses {
  try {
    return dictionary(text(64))(storage.getObject(STORAGE_KEYS.seenTransferStatuses)) ?? {};
  } catch {
    return {};
  }
}

export const keepSeen = (seen: SeenStatuses): void => void storage.keep(STORAGE_KEYS.seenTransferStatuses, seen);

export const statusesOf = (tasks: readonly CenterTask[]): SeenStatuses =>
  Object.fromEntries(tasks.map(({ id, status }) => [id, status]));

export const isSameSeen = (a: SeenStatuses, b: SeenStatuses): boolean =>
  Object.keys(a).length === Object.keys(b).length && Object.keys(a).every((id) => a[id] === b[id]);

/** Something has ended, or waits for the user, since. What only moves on is no news. */
export const isUnseen = (task: CenterTask, seen: SeenStatuses): boolean =>
  !["queued", "running", "cancelled"].includes(task.status) && seen[task.id] !== task.status;
