import { snMatches } from "#shared/device-serial.ts";
import { useConnectionStore } from "./store.ts";

/** Hears when the page goes on to another device. One that is away for a moment is still the same. */
export function onOtherDevice(listener: () => void): () => void {
  let last = useConnectionStore.getState().targetSn;
  return useConnectionStore.subscribe(({ targetSn }) => {
    if (targetSn === null || snMatches(targetSn, last)) return;
    const isOther = last !== null;
    last = targetSn;
    if (isOther) listener();
  });
}
