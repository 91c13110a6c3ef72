import { existsSync } from "node:fs";
import { open, readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { rename } from "#platform/rename.ts";
import { canonicalSn } from "#shared/device-serial.ts";
import type { Exclusions } from "#shared/memory/exclusions.ts";
import { count, isRecord, matching, time, within } from "#shared/readers.ts";
import { localFileFailureCode } from "../journal/failure-codes.ts";
import { accountDir, isDay, privateFolder } from "../journal/places.ts";
import { isMissing } from "../journal/read-journal.ts";
import { baseFolder, MOST_SUFFIX, remotePathOf, streamKeyOf, validFolderName } from "./names.ts";

export type RemoteVersion = { etag: string; bodySha256: string; bodyBytes: number };

/** What was last copied of a day, and where it lies. */
export type DayEntry = {
  bytes: number;
  sha256: string;
  lastSeq: number;
  syncedAt: number;
  mtimeMs: number;
  suffix: number;
  remotePath: string;
  dailyRemote?: RemoteVersion;
  pending?: boolean;
  confirmed?: boolean;
  mdSha256?: string;
  mdBytes?: number;
  mdMtimeMs?: number;
};

/** What one computer has copied for one account to one device. Its folders keep their names, whatever is renamed later. */
export type SyncManifest = {
  version: 2;
  deviceId: string;
  epoch: string;
  streamKey: string;
  computerName: string;
  targetName: string;
  targetSn: string;
  days: Record<string, DayEntry>;
  lastSuccessAt?: number;
  /** The lists on which all computers agreed last. */
  exclusions?: Exclusions;
};

const MOST_BYTES = 16 * 1024 * 1024;
export const digest = matching(/^[\da-f]{64}$/);
export const entityTag = matching(/^(?:W\/)?"[\u0021\u0023-\u007e\u0080-\u00ff]*"$/, 1024);

export const isRemoteVersion = (value: unknown): value is RemoteVersion =>
  isRecord(value) &&
  entityTag(value["etag"]) !== undefined &&
  digest(value["bodySha256"]) !== undefined &&
  count(value["bodyBytes"]) !== undefined;

/** Undefined for a serial number that can't be a folder. */
export const backupFolder = (root: string, account: string, target: string): string | undefined =>
  canonicalSn(target) ? join(accountDir(root, account), "backup", target) : undefined;

/** The devices that have got days of the account. */
export async function devicesWithCopies(root: string, account: string): Promise<string[]> {
  const folder = join(accountDir(root, account), "backup");
  const known = await readdir(folder).catch((error: unknown) => {
    if (isMissing(error)) return [];
    throw error;
  });
  return known.filter((sn) => existsSync(join(folder, sn, "manifest.json")));
}

function isValid(value: unknown): value is SyncManifest {
  if (!isRecord(value)) return false;
  const { version, deviceId, epoch, streamKey, computerName, targetName, targetSn, days } = value;
  if (version !== 2 || typeof deviceId !== "string" || typeof epoch !== "string") return false;
  if (streamKey !== streamKeyOf(deviceId, epoch) || !validFolderName(computerName) || !validFolderName(targetName))
    return false;
  if (!canonicalSn(targetSn) || !isRecord(days)) return false;
  const base = baseFolder(computerName, targetName);
  return Object.entries(days).every(([day, entry]) => {
    if (!isDay(day) || !isRecord(entry) || typeof entry["sha256"] !== "string") return false;
    const { suffix, remotePath, dailyRemote } = entry;
    const figures = [entry["bytes"], entry["lastSeq"], entry["syncedAt"]];
    return (
      figures.every((figure) => typeof figure === "number" && figure >= 0 && Number.isFinite(figure)) &&
      within(0, MOST_SUFFIX)(suffix) !== undefined &&
      remotePath === remotePathOf(base, day, suffix as number) &&
      (dailyRemote === undefined || isRemoteVersion(dailyRemote))
    );
  });
}

/** Null when there is none yet. A damaged one isn't none: it may know of copies that still have to go. */
export async function readSyncManifest(folder: string): Promise<SyncManifest | null> {
  let stored: Buffer;
  try {
    stored = await readFile(join(folder, "manifest.json"));
  } catch (error) {
    if (isMissing(error)) return null;
    throw new Error(localFileFailureCode(error, "manifest-unavailable"), { cause: error });
  }
  try {
    const value: unknown = JSON.parse(stored.toString());
    if (stored.length <= MOST_BYTES && isValid(value)) return value;
  } catch {}
  throw new Error("manifest-invalid");
}

/** It is on the disk when this settles, also after a power failure. */
export async function writeSyncManifest(folder: string, manifest: SyncManifest): Promise<void> {
  const content = JSON.stringify(manifest);
  if (Buffer.byteLength(content) > MOST_BYTES) throw new Error("manifest-size-limit");
  await privateFolder(folder);
  const path = join(folder, "manifest.json");
  const file = await open(`${path}.tmp`, "w", 0o600);
  try {
    await file.writeFile(content);
    await file.sync();
  } finally {
    await file.close();
  }
  await rename(`${path}.tmp`, path);
  const parent = await open(folder, "r").catch(() => undefined);
  try {
    await parent?.sync();
  } catch (error) {
    if (process.platform !== "win32") throw error;
  } finally {
    await parent?.close();
  }
}

export async function lastBackupSuccess(
  root: string,
  account: string,
  target: string | undefined,
): Promise<number | undefined> {
  const folder = target && backupFolder(root, account, target);
  const manifest = folder ? await readSyncManifest(folder).catch(() => null) : null;
  return manifest?.targetSn === target ? time(manifest?.lastSuccessAt) : undefined;
}
