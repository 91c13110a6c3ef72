import { LocalHttpError, LocalServerError, LocalTransportError } from "./errors.ts";

const MISSING_STATUS: readonly unknown[] = [404, 405, 501];
const MISSING_TYPE: readonly unknown[] = ["unsupported", "capability_not_supported"];

/** The HTTP status with which the device refused; undefined when it didn't answer. */
export const httpStatusOf = (error: unknown): number | undefined =>
  error instanceof LocalServerError || error instanceof LocalHttpError ? error.httpStatus : undefined;

/** The device is too old for the call: it has no such address. */
export function isMissingRouteError(error: unknown): boolean {
  // A port number in its text isn't an answer.
  if (error instanceof LocalTransportError) return false;
  if (error instanceof LocalHttpError) return MISSING_STATUS.includes(error.httpStatus);
  if (error instanceof LocalServerError) {
    // With a code or a word of its own the device knows the address, but not the thing that was asked for.
    if (error.errorType === "not_found") return false;
    if (MISSING_TYPE.includes(error.errorType) || error.code === 404) return true;
    return MISSING_STATUS.includes(error.httpStatus) && error.code === error.httpStatus;
  }
  return error instanceof Error && /^HTTP 404\b|page not found/i.test(error.message);
}

/** The same for an address that names no thing: whatever the device calls missing can only be the address itself. */
export const isMissingListError = (error: unknown): boolean =>
  isMissingRouteError(error) || (error instanceof LocalServerError && error.code === 404);

/** For the `failure` of a call that older devices don't have. */
export const whenMissing =
  (NotSupported: new () => Error, isMissing = isMissingRouteError) =>
  (error: unknown): unknown =>
    isMissing(error) ? new NotSupported() : error;
