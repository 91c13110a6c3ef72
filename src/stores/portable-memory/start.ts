import { useAuthStore } from "#src/stores/auth/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { signOutSteps, tokenStorage } from "#src/utils/session/index.ts";

import { followMemoryDevice } from "./trace.ts";

/** Whoever is signed in has their memory go on, as they left it. */
export function startMemory(): void {
  const memory = desktop()?.portableMemory;
  if (!memory?.resumeForAccount) return;
  signOutSteps.fill("sealPortableMemory", () => memory.shutdownForLogout?.());
  let served: string | undefined;
  const resume = () => {
    const account = tokenStorage.getUserSub();
    if (account === served) return;
    served = account;
    if (account === undefined) return;
    memory.resumeForAccount?.(account).catch((error: unknown) => {
      served = undefined;
      console.warn("[portable-memory] the memory can't go on:", error);
    });
  };
  useAuthStore.subscribe(resume);
  resume();
  followMemoryDevice();
}
