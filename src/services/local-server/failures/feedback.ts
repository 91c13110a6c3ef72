import { t } from "#src/i18n/index.ts";
import { captureDeviceSessionScope, type SessionClient } from "../device-session.ts";
import { snMatches } from "#shared/device-serial.ts";
import { LocalHttpError, LocalServerError, LocalTransportError } from "../errors.ts";
import { localTransportFailureKind } from "./kinds.ts";

/** Under which device session an operation began that may fail. */
export type DeviceErrorScope = { readonly deviceSn: string; readonly isStale: () => boolean };

export function captureDeviceErrorScope(client: SessionClient): DeviceErrorScope | undefined {
  const scope = captureDeviceSessionScope(client);
  if (!scope) return undefined;
  const { deviceSn, signal, isCurrent } = scope;
  const isStale = () => {
    if (isCurrent()) return false;
    // The user still works with the device when only the way to it was lost, and wants to know what didn't happen.
    const now = captureDeviceSessionScope()?.deviceSn;
    return signal.reason !== "disconnect" || (now !== undefined && !snMatches(now, deviceSn));
  };
  return { deviceSn, isStale };
}

type Origin = { scope: DeviceErrorScope; transient: boolean; observedAt: number };

const origins = new WeakMap<object, Origin>();
const causes = new WeakMap<object, unknown>();

const isObject = (value: unknown): value is object => typeof value === "object" && value !== null;

/** `transient` is the caller's own judgement that the same call may soon succeed. The first binding counts. */
export function bindDeviceErrorScope(error: unknown, scope: DeviceErrorScope | undefined, transient = false): void {
  if (isObject(error) && scope && (transient || !origins.has(error)))
    origins.set(error, { scope, transient, observedAt: Date.now() });
}

/** For screens that show a record of their own in place of the error behind it. */
export function bindDeviceFeedbackCause<T extends object>(value: T, cause: unknown): T {
  causes.set(value, cause);
  return value;
}

export const deviceFeedbackCause = (value: unknown): unknown => (isObject(value) ? causes.get(value) : undefined);

export type DeviceErrorFeedback =
  /** The caller's own words are right. */
  | { kind: "original" }
  /** It belongs to a device that the user has left. */
  | { kind: "stale" }
  | { kind: "upgrade"; message: string; toastId: string };

const original = { kind: "original" } as const;

/** Verdicts that stay true while the device is being upgraded. */
const PROTECTED: ReadonlySet<string | undefined> = new Set(
  (
    "auth auth_expired permission permission_denied owner_unverified input invalid_input invalid_params quota " +
    "quota_exceeded insufficient_quota credit insufficient_balance insufficient_credit outcome_unknown " +
    "unknown_outcome operation_outcome_unknown contract_version_mismatch"
  ).split(" "),
);

export function resolveDeviceErrorFeedback(error: unknown): DeviceErrorFeedback {
  const origin = isObject(error) ? origins.get(error) : undefined;
  if (!origin) return original;
  const { scope, observedAt } = origin;
  if (scope.isStale()) return { kind: "stale" };
  if (isFinal(error) || !(origin.transient || isTransient(error))) return original;
  const message = deviceUpgradeFeedback(scope.deviceSn, Date.now(), observedAt);
  return message ? { kind: "upgrade", message, toastId: `device-firmware-upgrade-${scope.deviceSn}` } : original;
}

/** The device decided; trying again changes nothing. */
function isFinal(error: unknown): boolean {
  if (!(error instanceof LocalServerError)) return false;
  const { httpStatus = 0, errorType, failure } = error;
  return (
    (httpStatus >= 400 && httpStatus < 500 && httpStatus !== 408) ||
    ["no_retry", "action_then_retry"].includes(failure?.lastErrorRetry ?? "") ||
    PROTECTED.has(failure?.lastErrorClass) ||
    PROTECTED.has(errorType)
  );
}

const TRANSIENT_STATUS: readonly unknown[] = [408, 503, 504];
const TRANSIENT_WORDS: readonly unknown[] = ["DRAINING", "UPSTREAM_UNAVAILABLE", "conversation_settings_unavailable"];
const FAILED_FETCH = /failed to fetch|network request failed|networkerror|load failed/i;

function isTransient(error: unknown): boolean {
  if (error instanceof LocalTransportError) return localTransportFailureKind(error) !== undefined;
  if (error instanceof LocalHttpError) return TRANSIENT_STATUS.includes(error.httpStatus);
  if (error instanceof LocalServerError)
    return TRANSIENT_STATUS.includes(error.code) || (error.httpStatus === 503 && TRANSIENT_WORDS.includes(error.code));
  return error instanceof TypeError && FAILED_FETCH.test(error.message);
}

/** When a device took an order to upgrade itself, and when it began; in milliseconds since 1970. */
export type UpgradeReceipt = { receivedAt: number; startedAt: number };

let receiptOf: (deviceSn: string) => UpgradeReceipt | undefined = () => undefined;

/** Whoever upgrades devices fills this in. The result takes it back. */
export function knowUpgradesFrom(lookUp: typeof receiptOf): () => void {
  const before = receiptOf;
  receiptOf = lookUp;
  return () => (receiptOf = before);
}

const UPGRADE_MS = 300_000;

/** That the device is being upgraded, if that explains the failure. */
export function deviceUpgradeFeedback(deviceSn: string, now: number, failureObservedAt: number): string | undefined {
  const receipt = receiptOf(deviceSn);
  if (!receipt || failureObservedAt < receipt.startedAt) return undefined;
  const age = now - receipt.receivedAt;
  return age >= 0 && age < UPGRADE_MS ? t("device:ota.inProgressFeedback") : undefined;
}
