import { useCallback, useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import type { TaskCenterSubtask } from "#shared/transfer/task-center.ts";
import { type CenterTask, hasEnded } from "#src/stores/task-center/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { useIsThere } from "#src/hooks/use-is-there.ts";

const PAGE = 200;

/** As the host lists them once their task has ended. */
function missingFirst(files: readonly TaskCenterSubtask[], status: CenterTask["status"]): readonly TaskCenterSubtask[] {
  if (!hasEnded({ status })) return files;
  const isThere = (file: TaskCenterSubtask) => file.status === "completed";
  return [...files.filter((file) => !isThere(file)), ...files.filter(isThere)];
}

/** The files of a transfer, of which there can be a hundred thousand: pages come when one of their rows is drawn. */
export function useTaskFiles({ id, updatedAt, status, type, ofPage, children }: CenterTask) {
  const [pages, setPages] = useState<Readonly<Record<number, TaskCenterSubtask[]>>>({});
  /** How many rows of each page are drawn now. */
  const drawn = useRef(new Map<number, number>());
  const isThere = useIsThere();

  const load = useCallback(
    async (page: number) => {
      const answer = await desktop()?.tasks?.files?.(id, page * PAGE, PAGE);
      if (answer && isThere()) setPages((before) => ({ ...before, [page]: answer.items }));
    },
    [id, isThere],
  );
  /** Told by each row while it is drawn. */
  const watch = useCallback(
    (at: number) => {
      const page = Math.floor(at / PAGE);
      const rows = drawn.current.get(page) ?? 0;
      drawn.current.set(page, rows + 1);
      // What can't be loaded now is asked for with the task's next change.
      if (rows === 0) load(page).catch(() => {});
      return () => {
        const left = (drawn.current.get(page) ?? 1) - 1;
        if (left > 0) drawn.current.set(page, left);
        else drawn.current.delete(page);
      };
    },
    [load],
  );
  /** At most once a second, however fast the task moves; its end is the last that is heard of it. */
  const onMoved = useEffectEvent((_second: number, _status: CenterTask["status"]) => {
    for (const page of drawn.current.keys()) load(page).catch(() => {});
  });
  const second = Math.floor(updatedAt / 1000);
  useEffect(() => onMoved(second, status), [second, status]);
  const ownFiles = useMemo(() => missingFirst(children, status), [children, status]);
  const fileAt = (at: number) => (type === "task" || ofPage ? ownFiles[at] : pages[Math.floor(at / PAGE)]?.[at % PAGE]);
  return { fileAt, watch };
}
