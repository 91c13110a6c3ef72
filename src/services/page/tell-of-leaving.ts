import { desktop } from "#src/utils/desktop.ts";
import { leaving } from "./again.ts";

/** The host looks after the ways to this page's devices more rarely while nobody is here. */
export function tellOfLeaving(): void {
  let wasAway = false;
  leaving.add((isAway) => {
    if (isAway === wasAway) return;
    wasAway = isAway;
    desktop()
      ?.deviceConnections?.attend?.(!isAway)
      .catch(() => {});
  });
}
