import { useEffect, useEffectEvent } from "react";
import { snMatches } from "#shared/device-serial.ts";
import { useDeclineAll } from "#src/components/ui/confirm/confirm.tsx";
import { useConnectionStore } from "#src/stores/connection/index.ts";

/** "Delete this meeting?" ends with its device: the next one may have another meeting, or agent, of the same id. */
export function useQuestionsOfDevice(): void {
  const onOther = useEffectEvent(useDeclineAll());
  useEffect(() => {
    let last = useConnectionStore.getState().targetSn;
    return useConnectionStore.subscribe(({ targetSn }) => {
      // One that is away for a moment is still the same.
      if (targetSn === null || snMatches(targetSn, last)) return;
      if (last !== null) onOther();
      last = targetSn;
    });
  }, []);
}
