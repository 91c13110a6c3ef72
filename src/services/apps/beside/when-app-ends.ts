import { httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";
import { pause } from "#src/utils/pause.ts";
import { followAppTasks } from "./tasks.ts";

const AGAIN_MS = [2000, 5000, 15_000, 60_000];

/**
 * A device tells of an app for as long as the app is there. Whenever that line ends, the caller looks whether it still is.
 * The result ends it.
 */
export function whenAppEnds(client: LocalServerClient, app: string, onEnd: () => Promise<unknown>): () => void {
  const life = new AbortController();
  const follow = async () => {
    for (let times = 0; !life.signal.aborted; times++) {
      let hasTold = false;
      const error: unknown = await followAppTasks(client, app, () => (hasTold = true), life.signal).then(
        () => undefined,
        (reason: unknown) => reason,
      );
      if (life.signal.aborted) return;
      await onEnd();
      if (hasTold) times = 0;
      // A device without such lines is asked now and then.
      const isMute = [404, 405].includes(httpStatusOf(error) ?? 0);
      await pause(isMute ? AGAIN_MS.at(-1)! : (AGAIN_MS[times] ?? AGAIN_MS.at(-1)!));
    }
  };
  void follow();
  return () => life.abort();
}
