import { createOperationalFailureEmitter, type OperationalFailure } from "#shared/diagnostics/operational-failure.ts";

let report: ((failure: OperationalFailure) => void) | undefined;
/** Where failures go while reports are made at all. */
export const reportFailuresTo = (to: typeof report): void => void (report = to);

/** Tells of a failure in the background that the user may never see. It changes nothing for whoever failed. */
export const captureMainOperationalFailure = createOperationalFailureEmitter((_event, failure) => report?.(failure));
