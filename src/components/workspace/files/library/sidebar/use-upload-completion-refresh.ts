import { useEffect, useEffectEvent } from "react";
import { snMatches } from "#shared/device-serial.ts";
import { type CenterTask, hasEnded, useTaskCenterStore } from "#src/stores/task-center/index.ts";
import { normalizeTaskPath } from "#src/utils/device-files/paths.ts";

const endedUploads = (tasks: readonly CenterTask[]) => tasks.filter((task) => task.type === "upload" && hasEnded(task));

/** Folders are looked at again when an upload into them ends, whoever has begun it. */
export function useUploadCompletionRefresh(
  onMutated: (dirs: readonly string[]) => void,
  deviceSn: string | null,
): void {
  const onEnded = useEffectEvent((tasks: readonly CenterTask[]) => {
    const isElsewhere = (task: CenterTask) => deviceSn && task.deviceSn && !snMatches(task.deviceSn, deviceSn);
    const folders = tasks.flatMap((task) =>
      task.targetPath && !isElsewhere(task) ? [normalizeTaskPath(task.targetPath)] : [],
    );
    if (folders.length > 0) onMutated([...new Set(folders)]);
  });
  useEffect(
    () =>
      useTaskCenterStore.subscribe(({ tasks }, before) => {
        if (tasks === before.tasks) return;
        const known = new Set(endedUploads(before.tasks).map(({ id }) => id));
        onEnded(endedUploads(tasks).filter(({ id }) => !known.has(id)));
      }),
    [],
  );
}
