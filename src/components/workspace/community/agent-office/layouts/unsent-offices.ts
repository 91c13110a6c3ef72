import { useEffect, useState } from "react";
import { useLookAgain } from "#src/hooks/use-look-again.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

const LOOK_MS = 60_000;

/** Whether an office of the account may wait for the cloud. To know for sure, its shelf would have to be loaded. */
const mayWait = (): boolean =>
  /"is(Active)?Unsent":true/.test(
    storage.getString(`${STORAGE_KEYS.agentOfficeLayouts}:${tokenStorage.getUserSub() ?? ""}`) ?? "",
  );

/** An office that was saved while the cloud was away leaves from any page, also when nobody opens it again. */
export function UnsentOffices(): null {
  const [isWaiting, setWaiting] = useState(mayWait);
  useLookAgain(!isWaiting && LOOK_MS, () => setWaiting(mayWait()));
  useEffect(() => {
    if (!isWaiting) return undefined;
    const ends = new AbortController();
    const send = async () => {
      const { officeLayouts } = await import("./office-layouts.ts");
      if (ends.signal.aborted) return;
      const look = () => {
        const { isKnown, isWaiting: isLeft } = officeLayouts.get();
        if (isKnown && !isLeft) setWaiting(false);
      };
      ends.signal.addEventListener("abort", officeLayouts.subscribe(look), { once: true });
    };
    send().catch((error: unknown) => console.warn("[agent-office] what waits for the cloud can't be sent:", error));
    return () => ends.abort();
  }, [isWaiting]);
  return null;
}
