import { expect, onTestFinished, test, vi } from "vitest";
import { ApiError } from "../account/cloud-request.ts";
import { NoAnswerError, QcapEnvelopeError } from "#src/utils/qcap/index.ts";
import { SessionBoundaryError } from "#src/utils/session/index.ts";
import { LocalHttpError, LocalServerError, LocalTransportError } from "./errors.ts";
import { isUnclear, settled } from "./settled.ts";

const lost = (mayHaveArrived: boolean) =>
  new LocalTransportError("", "connection_reset", "response_body", 0, mayHaveArrived);
const refused = (code: number | string, status?: number, data?: unknown) =>
  new LocalServerError(code, "", data, status);

test.each<[string, unknown, boolean]>([
  ["the connection broke after the request had left", lost(true), true],
  ["the request never left", lost(false), false],
  ["the gateway gave up", new LocalHttpError(504), true],
  ["the gateway gave up, and says so in the device's form", refused("UPSTREAM", 502), true],
  ["the device broke down, and can't say over what", refused(500, 200), true],
  ["the device broke down, and says over what", refused(95_004, 500), false],
  ["the device itself doesn't know", refused(95_035, 409, { outcome: "unknown" }), true],
  ["the device says no", refused(20_001, 403), false],
  ["the device isn't ready", new LocalHttpError(503), false],
  ["the cloud's gateway gave up", new ApiError(504, undefined), true],
  ["the cloud says no", new ApiError(409, { code: "taken" }), false],
  ["no answer came from the cloud", new NoAnswerError("Failed to fetch"), true],
  ["this page itself failed", new TypeError("undefined is not a function"), false],
  ["no answer came from the cloud in time", new DOMException("", "TimeoutError"), true],
  ["the cloud had the request before", new QcapEnvelopeError(401, { reason: "QCAP_REPLAY" }), true],
  ["the account has changed", new SessionBoundaryError(), false],
])("a change that failed as %s", (_why, error, isOpen) => expect(isUnclear(error)).toBe(isOpen));

test("what the other side has says what became of a change, and without it nobody can tell", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const outcome = (find: () => Promise<string | undefined>, failure: Error = new LocalHttpError(504)) =>
    settled(() => Promise.reject(failure), find).catch((error: unknown) => isUnclear(error));
  vi.useFakeTimers({ shouldAdvanceTime: true, advanceTimeDelta: 200 });
  onTestFinished(() => void vi.useRealTimers());
  expect(await outcome(async () => "made")).toBe("made");
  // The device may still be at it when the gateway gives up.
  const looks = [undefined, "made"];
  expect(await outcome(async () => looks.shift())).toBe("made");
  expect(await outcome(async () => undefined)).toBe(true);
  expect(await outcome(async () => undefined, lost(true))).toBe(false);
  expect(await outcome(() => Promise.reject(lost(false)))).toBe(true);
});
