import { createHash } from "node:crypto";
import { isRecord } from "#shared/readers.ts";
import { Refusal } from "../answers.ts";
import { POWERSHELL_LIMITS } from "./limits.ts";

export type PowerShellTaskRequest = {
  readonly task_id: string;
  readonly session_id: string;
  readonly script: string;
  readonly cwd: string;
  readonly timeout_ms: number;
  readonly expires_at: number;
};

/** Who asks: the account, its device and this installation. */
export type PowerShellTaskScope = { owner: string; tolv_id: string; host_instance_id: string };

export const invalidRequest = () => new Refusal("pc_powershell_invalid_request", "the request can't be used");

const CONTROL = /\p{Cc}/u;
export const isTaskId = (value: unknown): value is string =>
  typeof value === "string" && /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i.test(value);
export const isTaskSession = (value: unknown): value is string =>
  typeof value === "string" &&
  value.length <= 512 &&
  !CONTROL.test(value) &&
  /^(morvane:[^:\s]+:[^:\s]+:.+|cron_.+)$/.test(value);
const isFolder = (value: unknown): value is string =>
  typeof value === "string" &&
  Buffer.byteLength(value) <= 1024 &&
  !CONTROL.test(value) &&
  !value.includes('"') &&
  /^([A-Za-z]:[\\/]|\/(?!\/))/.test(value);
const isBetween = (value: unknown, least: number, most: number): value is number =>
  Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most;

const FIELDS = ["task_id", "session_id", "script", "cwd", "timeout_ms", "expires_at"];

/** Exactly these six fields, in this order, so that the same wish always has the same hash. */
export function validatePowerShellRequest(value: unknown, now: number, scriptBytes: number): PowerShellTaskRequest {
  if (!isRecord(value)) throw invalidRequest();
  const names = Object.keys(value);
  const { task_id, session_id, script, cwd, timeout_ms, expires_at } = value;
  const isSound =
    names.length === FIELDS.length &&
    FIELDS.every((name) => Object.hasOwn(value, name)) &&
    isTaskId(task_id) &&
    isTaskSession(session_id) &&
    typeof script === "string" &&
    script.trim() !== "" &&
    !script.includes("\0") &&
    Buffer.byteLength(script) <= scriptBytes &&
    isFolder(cwd) &&
    isBetween(timeout_ms, 1000, POWERSHELL_LIMITS.timeoutMs) &&
    isBetween(expires_at, now + 1, now + POWERSHELL_LIMITS.requestTtlMs);
  if (!isSound) throw invalidRequest();
  return Object.freeze({ task_id, session_id, script, cwd, timeout_ms, expires_at });
}

export const sha256 = (text: string | Uint8Array): string => createHash("sha256").update(text).digest("hex");

export function scopeHashOf({ owner, tolv_id, host_instance_id }: PowerShellTaskScope): string {
  const parts = [owner, tolv_id, host_instance_id];
  if (!parts.every((part) => typeof part === "string" && part && part.length <= 256 && !CONTROL.test(part)))
    throw new Refusal("pc_powershell_invalid_scope", "the request has no scope");
  return sha256(JSON.stringify(parts));
}
