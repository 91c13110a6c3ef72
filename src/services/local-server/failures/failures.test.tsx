import { afterEach, expect, onTestFinished, test } from "vitest";
import { SessionBoundaryError } from "#src/utils/session/index.ts";
import { activateDeviceSession, invalidateDeviceSession } from "../device-session.ts";
import {
  CloudForwardAuthError,
  ContractVersionMismatchError,
  DeviceUnboundError,
  LocalHttpError,
  LocalServerError,
  LocalTransportError,
} from "../errors.ts";
import { noteUnchanged } from "../settled.ts";
import {
  bindDeviceErrorScope,
  captureDeviceErrorScope,
  knowUpgradesFrom,
  resolveDeviceErrorFeedback,
} from "./feedback.ts";
import {
  AgentCreationOutcomeUnknownError,
  changeFailureText,
  connectFailureText,
  deviceFailureText,
  failureReason,
} from "./texts.ts";

const client = { deviceSn: "MVT1", baseUrl: "http://10.0.0.2:9090" };
const transport = (code: ConstructorParameters<typeof LocalTransportError>[1], mayHaveArrived = true) =>
  new LocalTransportError("", code, "connect", 0, mayHaveArrived);
const server = (code: number | string, httpStatus?: number, type?: string, retry?: string) =>
  new LocalServerError(code, "", undefined, httpStatus, type, retry ? { lastErrorRetry: retry } : undefined);

afterEach(() => {
  invalidateDeviceSession("account-reset");
});

test.each([
  [transport("host_not_found", false), "Couldn’t reach your device. Check that it’s on and connected."],
  [transport("timeout", false), "Your device took too long to answer. Try again in a moment."],
  [transport("timeout"), "It isn’t clear whether that worked. Check before you try again."],
  [new LocalHttpError(504), "It isn’t clear whether that worked. Check before you try again."],
  [server("DRAINING", 503), "Your device isn’t ready yet. Try again in a moment."],
  [server(404, 404, "unsupported"), "Your device can’t do this yet."],
  [server(20_007, 404, "not_found"), "That didn’t work. Try again."],
  [server(10_041, 403), "Your account can’t do this on the device."],
  [noteUnchanged(new LocalHttpError(401)), "Your account can’t do this on the device."],
  [new LocalHttpError(401), "That didn’t work. Try again."],
  [new LocalHttpError(429), "Your device is busy. Try again in a moment."],
  [new CloudForwardAuthError("token_missing", 401), "Sign in again to use your device."],
  [new DeviceUnboundError("MVT1"), "This device no longer belongs to your account."],
  [
    new ContractVersionMismatchError(5),
    "Your device and this app are on different versions. Update the app to continue.",
  ],
  [new Error("odd"), "That didn’t work. Try again."],
  [new SessionBoundaryError(), undefined],
])("of %o the user reads: %s", (error, text) => {
  expect(deviceFailureText(error)).toBe(text);
});

test("behind what didn't work stands the device's reason, and never a code or a word of the transport", () => {
  const lost = new LocalTransportError("ECONNREFUSED 10.0.0.2", "connection_refused", "connect", 0, false);
  const errors = [
    new LocalServerError(7, "The app is in use"),
    server(7),
    lost,
    new LocalHttpError(502),
    new Error("odd"),
  ];
  expect(errors.map(failureReason)).toEqual([
    "The app is in use",
    "Your device didn’t say why.",
    "Couldn’t reach your device. Check that it’s on and connected.",
    "It isn’t clear whether that worked. Check before you try again.",
    "Your device didn’t say why.",
  ]);
});

test("whoever only read, or wanted to connect, isn't sent to check what has changed", () => {
  const read = transport("invalid_response");
  noteUnchanged(read);
  expect([deviceFailureText(read), connectFailureText(transport("invalid_response"))]).toEqual([
    "That didn’t work. Try again.",
    "Couldn’t reach your device. Check that it’s on and connected.",
  ]);
});

/** A failure of the connected device, seen just now. */
function failed<T extends Error>(error: T, transient = false): T {
  bindDeviceErrorScope(error, captureDeviceErrorScope(client), transient);
  return error;
}

test("while a device installs an update, that is what passing failures are put down to", () => {
  activateDeviceSession(client, "u1");
  const upgrade = { kind: "upgrade", toastId: "device-firmware-upgrade-MVT1" };
  const original = { kind: "original" };
  const receipt = { receivedAt: Date.now() - 120_000, startedAt: Date.now() - 100_000 };
  onTestFinished(knowUpgradesFrom((sn) => (sn === "MVT1" ? receipt : undefined)));
  for (const passing of [server("DRAINING", 503), server(504), transport("timeout"), new LocalHttpError(408)])
    expect(resolveDeviceErrorFeedback(failed(passing))).toMatchObject(upgrade);
  expect(resolveDeviceErrorFeedback(failed(server(65_000), true))).toMatchObject(upgrade);
  expect(resolveDeviceErrorFeedback(transport("timeout"))).toEqual(original);
  for (const final of [
    server(404, 404),
    server(503, 503, "permission"),
    server(503, 503, undefined, "no_retry"),
    transport("invalid_response"),
  ])
    expect(resolveDeviceErrorFeedback(failed(final))).toEqual(original);

  const error = failed(transport("timeout"));
  receipt.startedAt = Date.now() + 1000;
  expect(resolveDeviceErrorFeedback(error)).toEqual(original);
  Object.assign(receipt, { startedAt: 0, receivedAt: Date.now() - 300_000 });
  expect(resolveDeviceErrorFeedback(error)).toEqual(original);
});

test("failures of a device that the user has left are kept from the user", () => {
  activateDeviceSession(client, "u1");
  const error = failed(server(500));
  invalidateDeviceSession("disconnect");
  activateDeviceSession(client, "u1");
  expect(resolveDeviceErrorFeedback(error)).toEqual({ kind: "original" });
  const later = failed(server(500));
  invalidateDeviceSession("device-switch", "MVT2");
  expect(resolveDeviceErrorFeedback(later)).toEqual({ kind: "stale" });
});

test("only a change that surely didn't happen is told as undone", () => {
  const ofCloud = Object.assign(new Error("HTTP 404"), { status: 404 });
  for (const certain of [transport("connection_refused", false), server(403, 403), ofCloud])
    expect(changeFailureText(certain, "Kept.")).toBe("Kept.");
  expect(changeFailureText(transport("connection_reset"), "Kept.")).toBe(deviceFailureText(transport("unknown")));
});

test("an agent that may have been made is to be looked for", () => {
  expect(new AgentCreationOutcomeUnknownError(transport("timeout")).message).toBe(
    "Couldn’t reach your device in time. Your agent may have been created. Check the list before you try again.",
  );
});
