import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { removeFile } from "#platform/remove-file.ts";
import { rename } from "#platform/rename.ts";
import { InTurn } from "#shared/in-turn.ts";
import { isRecord } from "#shared/readers.ts";
import { asideOf } from "#platform/state-file.ts";
import { writeJsonAtomic } from "../../files/atomic-file.ts";
import { accountDir, privateFolder } from "./places.ts";

/** What an account has chosen for its memory. Fields of newer versions are carried along. */
export type AccountConfig = Record<string, unknown> & {
  enabled: boolean;
  privacy: boolean;
  capture?: Record<string, unknown>;
  exclusions?: Record<string, unknown>;
  backupTargetSn?: string;
  /** The devices that may still have what was deleted here. */
  deletionsOwed?: string[];
};

const turns = new InTurn();
const fileOf = (root: string, account: string) => join(accountDir(root, account), "config.json");

/**
 * On a full disk nothing can be written, but a file can be renamed. So the name says then what was switched off since it
 * was written.
 */
const switchedOff = (path: string) => `${path}.off`;
const paused = (path: string) => `${path}.paused`;

async function readKept(path: string): Promise<Record<string, unknown>> {
  const ways = [
    [path, {}],
    [switchedOff(path), { enabled: false, privacy: true }],
    [paused(path), { privacy: true }],
  ] as const;
  for (const [file, since] of ways) {
    const stored = await readStored(file);
    if (stored) return { ...stored, ...since };
  }
  return {};
}

/** What the user has switched off stays so, whatever the disk says. */
async function write(path: string, before: AccountConfig, next: AccountConfig): Promise<void> {
  // The name of the file may say it already, on a disk that is still full.
  if (JSON.stringify(next) === JSON.stringify(before)) return;
  try {
    await writeJsonAtomic(path, next);
  } catch (error) {
    const name = before.enabled && !next.enabled ? switchedOff : !before.privacy && next.privacy ? paused : undefined;
    const standing = [path, paused(path)].find((file) => existsSync(file));
    if (!name || !standing) throw error;
    if (standing !== name(path)) await rename(standing, name(path));
    return;
  }
  await Promise.all([switchedOff(path), paused(path)].map(removeFile));
}

/** A missing file is an empty choice. One that can't be read for a moment isn't: exclusions would be forgotten. */
async function readStored(path: string): Promise<Record<string, unknown> | undefined> {
  let stored: string;
  try {
    stored = await readFile(path, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
  try {
    const value: unknown = JSON.parse(stored);
    if (isRecord(value)) return value;
  } catch {}
  await rename(path, asideOf(path));
  return {};
}

/** It was a flag once, for the device of that time. */
const owedIn = (owed: unknown, target: unknown): string[] =>
  (owed === true ? [target] : Array.isArray(owed) ? owed : []).filter((sn) => typeof sn === "string");

function configIn({
  capture,
  exclusions,
  backupTargetSn,
  deletionsOwed,
  ...others
}: Record<string, unknown>): AccountConfig {
  const owed = owedIn(deletionsOwed, backupTargetSn);
  return {
    ...others,
    enabled: others["enabled"] === true,
    privacy: others["privacy"] === true,
    ...(isRecord(capture) && { capture }),
    ...(isRecord(exclusions) && { exclusions }),
    ...(typeof backupTargetSn === "string" && { backupTargetSn }),
    ...(owed.length > 0 && { deletionsOwed: owed }),
  };
}

export const readAccountConfig = (root: string, account: string): Promise<AccountConfig> =>
  turns.run(accountDir(root, account), async () => configIn(await readKept(fileOf(root, account))));

/** One change at a time, each on what the one before has left. */
export const updateAccountConfig = (
  root: string,
  account: string,
  update: (current: AccountConfig) => AccountConfig,
): Promise<AccountConfig> =>
  turns.run(accountDir(root, account), async () => {
    const path = fileOf(root, account);
    const before = configIn(await readKept(path));
    const next = update(before);
    await privateFolder(accountDir(root, account));
    await write(path, before, next);
    return next;
  });
