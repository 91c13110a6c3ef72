import { useDeviceErrorMessage } from "#src/hooks/use-device-error-message.ts";
import type { Shown } from "#src/stores/im-channel/steps.ts";

/** Why the last step of a set-up did nothing. */
export function StepFailure({ view: { failure, cause }, small }: { view: Shown; small?: boolean }) {
  const text = useDeviceErrorMessage(failure && cause, failure ?? null);
  return (
    text && (
      <p role="alert" className={`mt-3 ${small ? "text-footnote" : "text-small"} text-error`}>
        {text}
      </p>
    )
  );
}
