import { Scope } from "#shared/scope.ts";
import { again } from "#src/services/page/again.ts";
import { onReturn } from "#src/services/page/on-return.ts";

const REFRESH_MS = 60_000;

/** Tasks run and change on the device by themselves. The result ends the looking. */
export function installPlannerRefreshSchedule(refresh: () => unknown): () => void {
  const life = new Scope();
  const look = () => {
    if (!document.hidden) refresh();
  };
  let coming: ReturnType<typeof setTimeout> | undefined;
  life.add(again(REFRESH_MS, look));
  life.add(() => clearTimeout(coming));
  // A window that comes back tells of it twice.
  life.add(
    onReturn(() => {
      clearTimeout(coming);
      coming = setTimeout(look);
    }),
  );
  return () => life.end();
}
