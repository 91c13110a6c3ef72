import { readFile } from "node:fs/promises";
import { join } from "node:path";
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
  /** The device may still have what was deleted here. */
  deletionsOwed?: boolean;
};

const turns = new InTurn();
const fileOf = (root: string, account: string) => join(accountDir(root, account), "config.json");

/** A missing file is an empty choice. One that can't be read for a moment isn't: exclusions would be forgotten. */
async function readStored(path: string): Promise<Record<string, unknown>> {
  let stored: string;
  try {
    stored = await readFile(path, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return {};
    throw error;
  }
  try {
    const value: unknown = JSON.parse(stored);
    if (isRecord(value)) return value;
  } catch {}
  await rename(path, asideOf(path));
  return {};
}

function configIn({
  capture,
  exclusions,
  backupTargetSn,
  deletionsOwed,
  ...others
}: Record<string, unknown>): AccountConfig {
  return {
    ...others,
    enabled: others["enabled"] === true,
    privacy: others["privacy"] === true,
    ...(isRecord(capture) && { capture }),
    ...(isRecord(exclusions) && { exclusions }),
    ...(typeof backupTargetSn === "string" && { backupTargetSn }),
    ...(deletionsOwed === true && { deletionsOwed }),
  };
}

export const readAccountConfig = (root: string, account: string): Promise<AccountConfig> =>
  turns.run(accountDir(root, account), async () => configIn(await readStored(fileOf(root, account))));

/** One change at a time, each on what the one before has left. */
export const updateAccountConfig = (
  root: string,
  account: string,
  update: (current: AccountConfig) => AccountConfig,
): Promise<AccountConfig> =>
  turns.run(accountDir(root, account), async () => {
    const path = fileOf(root, account);
    const next = update(configIn(await readStored(path)));
    await privateFolder(accountDir(root, account));
    await writeJsonAtomic(path, next);
    return next;
  });
