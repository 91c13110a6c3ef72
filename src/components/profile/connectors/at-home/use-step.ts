import { useRef, useState } from "react";
import { useIsThere } from "#src/hooks/use-is-there.ts";
import { t } from "#src/i18n/connections.ts";
import { changeFailureText } from "#src/services/local-server/index.ts";

/** What has become of a step that failed. */
export const stepTrouble = ({ cause }: { cause: unknown }): string =>
  changeFailureText(cause, t("connections:atHome.trouble.step"));

/**
 * One piece of work at a time. A place that has gone, with its device, its agent or its dialog, gives nothing away any
 * more: work asks `isCurrent` before each step that others would see.
 */
export function useStep<Name extends string>() {
  const [busy, setBusy] = useState<Name>();
  const [failure, setFailure] = useState<{ of: Name; cause: unknown }>();
  const isThere = useIsThere();
  const isRunning = useRef(false);

  const run = async (name: Name, work: (isCurrent: () => boolean) => Promise<void>): Promise<void> => {
    if (isRunning.current) return;
    isRunning.current = true;
    setBusy(name);
    setFailure(undefined);
    try {
      await work(isThere);
    } catch (cause) {
      console.warn(`[hardware] "${name}" didn't work:`, cause);
      setFailure({ of: name, cause });
    } finally {
      isRunning.current = false;
      setBusy(undefined);
    }
  };
  return { busy, failure, run };
}
