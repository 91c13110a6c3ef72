import { useEffect, useState } from "react";

/** One purchase for as long as its view is there. It rests while the view is closed. */
export function usePurchaseRun<Run extends { start: () => () => void }>(make: () => Run, open: boolean): Run {
  const [run] = useState(make);
  useEffect(() => (open ? run.start() : undefined), [run, open]);
  return run;
}
