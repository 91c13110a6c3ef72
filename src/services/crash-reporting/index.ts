import type { ErrorInfo } from "react";
import type { ConsentSnapshot } from "#shared/diagnostics/page-report.ts";
import type { OperationalFailure } from "#shared/diagnostics/operational-failure.ts";
import { desktop } from "../../utils/desktop.ts";

let consent: ConsentSnapshot = { enabled: false, revision: -1 };
const isAllowed = () => consent.enabled;
/** What makes a report is loaded with the first one. */
async function withReports(work: (reports: typeof import("./reports.ts")) => void): Promise<void> {
  try {
    work(await import("./reports.ts"));
  } catch {
    // A failure to report changes nothing.
  }
}

/** Follows the user's consent, and reports under it what nobody has handled. */
export function startCrashReporting(): void {
  const host = desktop()?.crashReports;
  if (!host) return;
  const apply = (snapshot: ConsentSnapshot) => {
    if (snapshot.revision >= consent.revision) consent = snapshot;
  };
  host.onConsentChanged?.(apply);
  host.onAsked?.(() => host.answer?.());
  host.consent?.().then(apply, () => {});
  window.addEventListener("error", ({ error }) => {
    if (error !== undefined && error !== null) capture(error);
  });
  window.addEventListener("unhandledrejection", ({ reason }) => {
    capture(reason);
  });
}

function capture(error: unknown, componentStack?: string): string | undefined {
  if (!isAllowed()) return undefined;
  const now = Date.now();
  const id = crypto.randomUUID().replaceAll("-", "");
  void withReports(({ reportError }) => reportError({ id, at: now, error, componentStack }));
  return id;
}

/** Reports a render error and answers its event id; none without consent. */
export const captureRenderCrash = (error: unknown, info: ErrorInfo): string | undefined =>
  capture(error, info.componentStack ?? undefined);

type HttpFailure = Parameters<typeof import("./reports.ts").reportHttpFailure>[0];
/** Reports a request that the cloud didn't answer; of its address only the area is told. */
export function captureHttpFailure(failure: HttpFailure): void {
  if (isAllowed()) void withReports(({ reportHttpFailure }) => reportHttpFailure(failure));
}

/** Reports a failure of something in the background, in fixed words. */
export function captureOperationalFailure(failure: OperationalFailure): void {
  if (!isAllowed()) return;
  void withReports(({ reportFailure }) => reportFailure(failure));
}
