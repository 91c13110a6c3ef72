import { randomUUID } from "node:crypto";
import { readFile, readdir } from "node:fs/promises";
import { join } from "node:path";
import { InTurn } from "#shared/in-turn.ts";
import { count, isRecord, list, matching, type Reader } from "#shared/readers.ts";
import { writeJsonAtomic } from "../../files/atomic-file.ts";
import { accountDir, dayOf, isDay, privateFolder } from "./places.ts";

/**
 * Which computer and which stream of records this is. Copies on devices are bound to it, so it is never made anew beside
 * records that are there already.
 */
const turns = new InTurn();
const INVALID = "sync-identity-invalid";
const DEEPEST = 4;

const deviceId: Reader<string> = matching(/^[\da-f]{8}-[\da-f]{4}-[1-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i);
const epoch: Reader<string> = matching(/^i\d{8}-[\da-f]{8}$/i);

const identityFile = (accountFolder: string) => join(accountFolder, "identity.json");

/** Undefined when there is no file. */
async function readStored(path: string): Promise<Record<string, unknown> | undefined> {
  let stored: string;
  try {
    stored = await readFile(path, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw new Error(INVALID, { cause: error });
  }
  try {
    const value: unknown = JSON.parse(stored);
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}

/** Empty when nothing usable is there. */
export const readIdentity = async (accountFolder: string): Promise<Record<string, unknown>> =>
  (await readStored(identityFile(accountFolder)).catch(() => undefined)) ?? {};

/** Whether any recorded data lies in the folder or below it. */
export async function hasRecordedData(folder: string, depth = 0): Promise<boolean> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((error: unknown) => {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return [];
    throw new Error(INVALID, { cause: error });
  });
  for (const entry of entries) {
    if (entry.isDirectory()) {
      if (depth < DEEPEST && (await hasRecordedData(join(folder, entry.name), depth + 1))) return true;
    } else if (/(?:\.jsonl|\.md|manifest\.json)$/.test(entry.name)) return true;
  }
  return false;
}

type Wanted = { file: string; field: string; valid: Reader<string>; records: string; make: () => string };

const loadIdentity = ({ file, field, valid, records, make }: Wanted): Promise<string> =>
  turns.run(file, async () => {
    const stored = await readStored(file);
    const known = valid(stored?.[field]);
    if (known) return known;
    if (stored || (await hasRecordedData(records))) throw new Error(INVALID);
    const made = make();
    await privateFolder(join(file, ".."));
    await writeJsonAtomic(file, { [field]: made });
    return made;
  });

export const getOrCreateDeviceId = (root: string): Promise<string> =>
  loadIdentity({
    file: join(root, "device.json"),
    field: "deviceId",
    valid: deviceId,
    records: join(root, "accounts"),
    make: randomUUID,
  });

export const getOrCreateEpoch = (root: string, account: string, now = Date.now()): Promise<string> =>
  loadIdentity({
    file: identityFile(accountDir(root, account)),
    field: "epoch",
    valid: epoch,
    records: accountDir(root, account),
    make: () => `i${dayOf(now).replaceAll("-", "")}-${randomUUID().slice(0, 8)}`,
  });

function changeIdentity(accountFolder: string, change: (stored: Record<string, unknown>) => object): Promise<void> {
  const file = identityFile(accountFolder);
  return turns.run(file, async () => {
    const stored = (await readStored(file)) ?? {};
    await privateFolder(accountFolder);
    await writeJsonAtomic(file, { ...stored, ...change(stored) });
  });
}

/** Numbers up to this one are never given again, also when their events are gone. */
export const persistSeqHighWater = (accountFolder: string, seq: number): Promise<void> =>
  changeIdentity(accountFolder, ({ seqHighWater }) => ({ seqHighWater: Math.max(count(seqHighWater) ?? 0, seq) }));

const days = list((day) => (isDay(day) ? day : undefined), 100_000);

/** Days that the user has deleted as a whole: only these may go from a device, too. */
export const readDeletedDays = async (accountFolder: string): Promise<string[]> =>
  days((await readIdentity(accountFolder))["deletedDays"]) ?? [];

export const noteDeletedDay = (accountFolder: string, day: string): Promise<void> =>
  changeIdentity(accountFolder, ({ deletedDays }) => ({
    deletedDays: [...new Set([...(days(deletedDays) ?? []), day])].sort(),
  }));
