import type { ErrorInfo } from "react";

/** Follows the user's consent and reports crashes under it. Nothing reports yet. */
export function startCrashReporting(): void {}

/** Reports a render error and answers its event id; none without consent. */
export function captureRenderCrash(_error: unknown, _info: ErrorInfo): string | undefined {
  return undefined;
}
