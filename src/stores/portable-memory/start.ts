import { useAuthStore } from "#src/stores/auth/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { signOutSteps, tokenStorage } from "#src/utils/session/index.ts";

import { followMemoryDevice } from "./trace.ts";

const AGAIN_MS = 5000;
const RARELY_MS = 5 * 60_000;

/** Whoever is signed in has their memory go on, as they left it. */
export function startMemory(): void {
  const memory = desktop()?.portableMemory;
  if (!memory?.resumeForAccount) return;
  signOutSteps.fill("sealPortableMemory", () => memory.shutdownForLogout?.());
  let served: string | undefined;
  let wait = AGAIN_MS;
  let again: ReturnType<typeof setTimeout> | undefined;
  const resume = () => {
    const account = tokenStorage.getUserSub();
    if (account === served) return;
    served = account;
    if (account === undefined) return;
    memory.resumeForAccount?.(account).then(
      () => (wait = AGAIN_MS),
      (error: unknown) => {
        console.warn("[portable-memory] the memory can't go on:", error);
        if (served !== account) return;
        served = undefined;
        // A computer that is busy or out of files for a moment must not end it without a word.
        clearTimeout(again);
        again = setTimeout(resume, wait);
        wait = Math.min(2 * wait, RARELY_MS);
      },
    );
  };
  useAuthStore.subscribe(resume);
  resume();
  followMemoryDevice();
}
