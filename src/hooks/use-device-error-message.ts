import { resolveDeviceErrorFeedback } from "#src/services/local-server/index.ts";

/** The text for a failure, or that the device is being updated when that explains it. */
export function useDeviceErrorMessage(cause: unknown, text: string | null): string | null {
  const feedback = resolveDeviceErrorFeedback(cause);
  return feedback.kind === "upgrade" ? feedback.message : text;
}
