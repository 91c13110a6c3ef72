import { filledText, isRecord, record } from "#shared/readers.ts";
import { storage } from "../storage/index.ts";
import { tokenStorage } from "./token-storage.ts";

const stamp = record({ ownerSub: filledText(768) });

/** What an account has stored under the key. What belongs to another account, or is damaged, is deleted. */
export function readOwnedRecord(key: string): unknown {
  const stored = storage.readObject(key);
  if (stored.kind === "absent") return undefined;
  const value = stored.kind === "ok" && isRecord(stored.value) && "value" in stored.value ? stored.value : undefined;
  const owner = stamp(value)?.ownerSub;
  const account = tokenStorage.getUserSub();
  // Whoever signs in next may be the owner.
  if (owner !== undefined && account === undefined) return undefined;
  if (owner !== undefined && owner === account) return value?.["value"];
  storage.delete(key);
  return undefined;
}

/** False when nobody is signed in, or when there is no room: that stops nothing that the user does. */
export function writeOwnedRecord(key: string, value: unknown): boolean {
  const ownerSub = tokenStorage.getUserSub();
  return ownerSub !== undefined && storage.keep(key, { ownerSub, value });
}

export const deleteOwnedRecord = (key: string): void => storage.delete(key);
