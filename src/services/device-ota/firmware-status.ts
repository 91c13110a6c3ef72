import {
  filledText,
  finite,
  flag,
  isRecord,
  mapped,
  optional,
  or,
  type ReadBy,
  type Reader,
  record,
  text,
} from "#shared/readers.ts";
import { otaRequest, type OtaSource } from "./ota-request.ts";

const STATUS_MS = 3000;

const status = record({
  state: mapped(filledText(64), (state) => state.trim().toLowerCase()),
  stage: optional(text(64)),
  /** What is being installed, where it isn't the firmware itself. */
  componentId: optional(text(256)),
  operation: optional(text(256)),
  busy: optional(flag),
  rebooting: or(flag, false),
  currentVersion: optional(text(256)),
  targetVersion: optional(text(256)),
  firmwareId: optional(finite),
  percent: optional(mapped(finite, (percent) => (percent >= 0 && percent <= 100 ? percent : undefined))),
});
export type FirmwareStatus = ReadBy<typeof status> & { busy: boolean };

/** The service may write these names in either way. */
const aliases = record({
  componentId: optional(text(256), "component_id"),
  currentVersion: optional(text(256), "current_version"),
  targetVersion: optional(text(256), "target_version"),
  firmwareId: optional(finite, "firmware_id"),
});

const INSTALLING = new Set(["upgrading", "rebooting", "rollbacking", "rolling_back"]);
const WORKING = new Set([...INSTALLING, "downloading"]);

/** The service has an envelope of its own, and may leave it out. */
export const firmwareStatus: Reader<FirmwareStatus> = (answer) => {
  if (!isRecord(answer) || (typeof answer["code"] === "number" && answer["code"] !== 0)) return undefined;
  const told = "data" in answer ? answer["data"] : answer;
  const read = status(told);
  // An event may leave out what follows from its state.
  return read && { ...aliases(told), ...read, busy: read.busy ?? WORKING.has(read.state) };
};

/** What the service says that installs the device's firmware. It also answers while the device's API doesn't. */
export const readFirmwareStatus = async (source: OtaSource): Promise<FirmwareStatus | undefined> =>
  firmwareStatus(await otaRequest(source, "GET", "/status", { timeoutMs: STATUS_MS }));

/** Whether the status is about the firmware itself, and not about a model or component that is being installed. */
export const isFirmwareOtaRuntime = ({
  operation = "",
  componentId,
}: Pick<FirmwareStatus, "operation" | "componentId">) => !componentId && !/model|component/i.test(operation);

/** The device writes its own system, or starts with it: whoever pulls the plug now may lose it. */
export const isInstalling = (of: FirmwareStatus): boolean =>
  isFirmwareOtaRuntime(of) && (INSTALLING.has(of.state) || of.rebooting);

export type UpgradeEnd = "completed" | "rolled-back" | "failed" | "not-started";

const ENDS: Readonly<Record<string, UpgradeEnd>> = {
  rollback_completed: "rolled-back",
  rolling_complete: "rolled-back",
  upgrade_failed: "failed",
  backup_failed: "failed",
  rollback_failed: "failed",
  rollback_limit_exceeded: "failed",
};
const UNDECIDED = new Set(["idle", "update_available", "downloaded", "download_failed", "completed"]);

type Expected = {
  target?: string | undefined;
  sawInstalling: boolean;
  askedMsAgo: number;
  beginsWithinMs?: number;
  /** What the device told before it was asked. */
  stateBefore?: string | undefined;
};

/** Until the service begins, it tells what was there before. */
export const BEGINS_WITHIN_MS = 60_000;

/** How an upgrade has ended; undefined as long as it goes on, or nobody can tell yet. */
export function upgradeEnd(
  now: FirmwareStatus,
  { target, sawInstalling, askedMsAgo, stateBefore, beginsWithinMs = BEGINS_WITHIN_MS }: Expected,
): UpgradeEnd | undefined {
  if (!isFirmwareOtaRuntime(now) || isInstalling(now) || now.busy) return undefined;
  const isAtTarget =
    target !== undefined && now.currentVersion !== undefined && compareOtaVersions(now.currentVersion, target) === 0;
  if (isAtTarget) return "completed";
  const told = ENDS[now.state];
  // All of it may have happened between two looks.
  if (told && (sawInstalling || now.state !== stateBefore)) return told;
  if (!sawInstalling && askedMsAgo < beginsWithinMs) return undefined;
  if (!UNDECIDED.has(now.state)) return undefined;
  if (target === undefined || now.currentVersion === undefined) return "completed";
  return sawInstalling ? "rolled-back" : "not-started";
}

const partsOf = (version: string) =>
  version
    .trim()
    .replace(/^v/i, "")
    .split(/[.\-+]/);

/** Below 0 when the first version is the older one. */
export function compareOtaVersions(a: string, b: string): number {
  const [one, other] = [partsOf(a), partsOf(b)];
  for (let at = 0; at < Math.max(one.length, other.length); at++) {
    const [x = "0", y = "0"] = [one[at], other[at]];
    const difference = /^\d+$/.test(x) && /^\d+$/.test(y) ? Number(x) - Number(y) : Number(x > y) - Number(x < y);
    if (difference !== 0) return difference;
  }
  return 0;
}
