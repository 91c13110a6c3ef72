import { Scope } from "#shared/scope.ts";
import { again } from "#src/services/page/again.ts";
import { listen } from "#src/services/page/listen.ts";

export const PLANNER_REFRESH_INTERVAL_MS = 60_000;

/** Tasks run and change on the device by themselves. The result ends the looking. */
export function installPlannerRefreshSchedule(
  refresh: () => unknown,
  eventWindow: Window = window,
  eventDocument: Document = document,
): () => void {
  const life = new Scope();
  const isHidden = () => eventDocument.visibilityState === "hidden";
  const look = () => {
    if (!isHidden()) refresh();
  };
  let coming: ReturnType<typeof setTimeout> | undefined;
  // A window that comes back tells of it twice.
  const onReturn = () => {
    if (isHidden()) return;
    clearTimeout(coming);
    coming = setTimeout(look);
  };
  life.add(again(PLANNER_REFRESH_INTERVAL_MS, look));
  life.add(() => clearTimeout(coming));
  listen(life, eventDocument, "visibilitychange", onReturn);
  listen(life, eventWindow, "focus", onReturn);
  return () => life.end();
}
