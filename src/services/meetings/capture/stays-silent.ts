import { pause } from "#src/utils/pause.ts";

const LOOK_MS = 500;
const LOOKS = 16;

/**
 * Whether nothing but silence comes for some seconds. Where the system hasn't allowed to record it, the sound of others is
 * given without an error, and stays at zero.
 */
export async function staysSilent(isSilent: () => boolean, isOver: () => boolean, wait = pause): Promise<boolean> {
  for (let look = 0; look < LOOKS; look++) {
    await wait(LOOK_MS);
    if (isOver() || !isSilent()) return false;
  }
  return true;
}
