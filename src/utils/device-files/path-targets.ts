import { dirnameTaskPath, joinDevicePath, normalizeTaskPath, pathName } from "./paths.ts";
import { formatTaskDisplayPath, type PlacedSpace, type SpaceLabels } from "./space-paths.ts";

/** Where a file of a task lies, for showing and for leading there. */
export type TaskPathTarget =
  | { kind: "nas"; rawPath: string; displayPath: string; directoryPath: string; selectPath?: string }
  | { kind: "local"; rawPath: string; displayPath: string; selectPath?: string };

type Spaces = readonly PlacedSpace[] | undefined;

/** What is read here of a task and of its files. */
type PlacedTask = { type: string; targetPath?: string | undefined; localPath?: string | undefined };
type PlacedFile = {
  name?: string | undefined;
  /** On the device. */
  path?: string | undefined;
  localPath?: string | undefined;
};

/** With `select` the folder opens with the entry chosen in it; without it, the path is the folder that opens. */
export function makeNasPathTarget(
  path: string | undefined,
  spaces: Spaces,
  { select, ...labels }: SpaceLabels & { select?: boolean } = {},
): TaskPathTarget | undefined {
  const rawPath = normalizeTaskPath(path);
  if (!rawPath) return undefined;
  const displayPath = formatTaskDisplayPath(rawPath, spaces, labels);
  return select
    ? { kind: "nas", rawPath, displayPath, directoryPath: dirnameTaskPath(rawPath), selectPath: rawPath }
    : { kind: "nas", rawPath, displayPath, directoryPath: rawPath };
}

export function makeLocalPathTarget(path: string | undefined, select = false): TaskPathTarget | undefined {
  const rawPath = normalizeTaskPath(path);
  if (!rawPath) return undefined;
  return { kind: "local", rawPath, displayPath: rawPath, ...(select && { selectPath: rawPath }) };
}

/** Where the upload has put the file: the device tells, else it keeps its name. */
export function uploadChildRemotePath(task: PlacedTask, child: PlacedFile): string {
  if (child.path) return normalizeTaskPath(child.path);
  const name = child.name ?? pathName(child.localPath ?? "");
  return name ? joinDevicePath(task.targetPath ?? "/", name) : normalizeTaskPath(task.targetPath);
}

export function taskChildPathTarget(
  task: PlacedTask,
  child: PlacedFile,
  spaces: Spaces,
  labels?: SpaceLabels,
): TaskPathTarget | undefined {
  if (task.type === "upload")
    return makeNasPathTarget(uploadChildRemotePath(task, child), spaces, { ...labels, select: true });
  if (task.type === "download")
    return child.localPath ? makeLocalPathTarget(child.localPath, true) : makeLocalPathTarget(task.localPath);
  return child.path
    ? makeNasPathTarget(child.path, spaces, { ...labels, select: true })
    : makeNasPathTarget(task.targetPath, spaces, labels);
}

/** Where the whole task leads: the folder on the device, or the one on this computer for a download. */
export const taskPrimaryPathTarget = (
  task: PlacedTask,
  spaces: Spaces,
  labels?: SpaceLabels,
): TaskPathTarget | undefined =>
  task.type === "download" ? makeLocalPathTarget(task.localPath) : makeNasPathTarget(task.targetPath, spaces, labels);
