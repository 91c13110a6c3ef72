import { snMatches } from "#shared/device-serial.ts";
import { FileType, type NasFileItem } from "#shared/device-files.ts";
import { filledText, finite, flag, isRecord, list, or, record } from "#shared/readers.ts";
import { isAbsoluteDevicePath } from "#src/services/local-server/domains/device-paths.ts";

/** Entries of the library on their way to another folder, or into a chat. */
export const CONTEXT_TREE_DRAG_MIME = "application/x-morvane-library";
/** Of so many the drag itself tells. */
const MOST_ITEMS = 10_000;

const entry = record({
  path: (value) => (isAbsoluteDevicePath(value) && value !== "/" ? value : undefined),
  name: filledText(1024),
  isDir: flag,
  fileType: or(finite, FileType.Other),
});
type DragItem = { path: string; name: string; isDir: boolean; fileType: number };
type Payload = {
  deviceSn: string;
  items: readonly DragItem[];
  /** Else it stays where it is, and a copy goes where it is dropped. */
  canMove: boolean;
};

/** All that is dragged from this page, however much it is: a part of a choice must never be moved alone. */
let dragged: { id: string; items: readonly DragItem[] } | undefined;

export function writeContextTreeDrag(
  transfer: DataTransfer,
  deviceSn: string,
  items: readonly NasFileItem[],
  canMove: boolean,
): void {
  const entries = items.map(({ path, filename: name, is_dir: isDir, file_type: fileType }) => ({
    path,
    name,
    isDir,
    fileType,
  }));
  dragged = { id: crypto.randomUUID(), items: entries };
  const told = { id: dragged.id, count: entries.length, items: entries.slice(0, MOST_ITEMS) };
  transfer.setData(CONTEXT_TREE_DRAG_MIME, JSON.stringify({ deviceSn, canMove, ...told }));
  transfer.effectAllowed = canMove ? "copyMove" : "copy";
}

export const isContextTreeDrag = (transfer: DataTransfer | null): boolean =>
  transfer?.types.includes(CONTEXT_TREE_DRAG_MIME) === true;

/** What was dropped; null for anything that isn't of this device. Why nothing happens is in the log. */
export function readContextTreeDrag(transfer: DataTransfer | null, deviceSn: string | null): Payload | null {
  if (!transfer || !isContextTreeDrag(transfer)) return null;
  const refuse = (reason: string, ...more: unknown[]) => {
    console.warn(`[context-drag] ${reason}`, ...more);
    return null;
  };
  if (!deviceSn) return refuse("no device is connected");
  const data = transfer.getData(CONTEXT_TREE_DRAG_MIME);
  if (!data) return refuse("nothing was dragged");
  let payload: unknown;
  try {
    payload = JSON.parse(data);
  } catch {
    return refuse("unreadable:", data.slice(0, 200));
  }
  if (!isRecord(payload) || !Array.isArray(payload["items"])) return refuse("not a list of entries");
  // A path means something else on another device.
  if (!snMatches(payload["deviceSn"], deviceSn)) return refuse("of another device:", payload["deviceSn"], deviceSn);
  const told = list(entry, MOST_ITEMS)(payload["items"]) ?? [];
  const items = dragged && payload["id"] === dragged.id ? dragged.items : told;
  if (Number(payload["count"]) > items.length) return refuse("not all of the entries are told");
  const canMove = payload["canMove"] === true;
  return items.length > 0 ? { deviceSn, items, canMove } : refuse("no entry can be read");
}

export const dragItemsToNasItems = (items: readonly DragItem[]): NasFileItem[] =>
  items.map(({ path, name, isDir, fileType }) => ({
    path,
    filename: name,
    is_dir: isDir,
    size: 0,
    file_type: fileType,
    created_at: 0,
    updated_at: 0,
    stat_skipped: true,
  }));
