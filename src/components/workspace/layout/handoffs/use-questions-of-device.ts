import { useEffect, useEffectEvent } from "react";
import { useDeclineAll } from "#src/components/ui/confirm/confirm.tsx";
import { onOtherDevice } from "#src/stores/connection/index.ts";

/** "Delete this meeting?" ends with its device: the next one may have another meeting, or agent, of the same id. */
export function useQuestionsOfDevice(): void {
  const onOther = useEffectEvent(useDeclineAll());
  useEffect(() => onOtherDevice(() => onOther()), []);
}
