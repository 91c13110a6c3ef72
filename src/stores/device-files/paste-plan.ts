import { LocalTaskType } from "#shared/device-files.ts";
import { dirnameTaskPath, isWithin, normalizeTaskPath } from "#src/utils/device-files/paths.ts";
import type { FileClipboard } from "./clipboard.ts";

export type PastePlan =
  | { kind: "reject-into-self" }
  | { kind: "noop-same-dir" }
  | { kind: "op"; op: typeof LocalTaskType.Copy | typeof LocalTaskType.Move };

/** What pasting into the folder comes to. Dragging files into it is the same. */
export function planPaste({ mode, items }: FileClipboard, targetDir: string): PastePlan {
  const target = normalizeTaskPath(targetDir);
  if (items.some(({ is_dir, path }) => is_dir && isWithin(target, path))) return { kind: "reject-into-self" };
  if (mode === "move" && items.every(({ path }) => dirnameTaskPath(path) === target)) return { kind: "noop-same-dir" };
  return { kind: "op", op: mode === "copy" ? LocalTaskType.Copy : LocalTaskType.Move };
}
