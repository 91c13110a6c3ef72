import { filledText, isRecord, record } from "#shared/readers.ts";
import { storage } from "../storage/index.ts";
import { tokenStorage } from "./token-storage.ts";

const stamp = record({ ownerSub: filledText(768) });

/** What somebody has stored under the key, and who. What is damaged is deleted. */
function stamped(key: string) {
  const stored = storage.readObject(key);
  if (stored.kind === "absent") return undefined;
  const read = stored.kind === "ok" && isRecord(stored.value) && "value" in stored.value ? stored.value : undefined;
  const owner = stamp(read);
  if (read && owner) return { ...owner, value: read["value"] };
  storage.delete(key);
  return undefined;
}

function move(from: string, to: string, record: unknown): void {
  // In a full storage there is room for one of them.
  storage.delete(from);
  storage.keep(to, record);
}

/**
 * What the signed-in account has stored under the key. That of another one isn't there for it, and rests beside the key until
 * its owner is back: it may say what a device still has to be told.
 */
export function readOwnedRecord(key: string): unknown {
  const found = stamped(key);
  const account = tokenStorage.getUserSub();
  // Whoever signs in next may be the owner.
  if (account === undefined) return undefined;
  if (found?.ownerSub === account) return found.value;
  if (found) move(key, `${key}:${found.ownerSub}`, found);
  const resting = `${key}:${account}`;
  const own = stamped(resting);
  if (own?.ownerSub !== account) return undefined;
  move(resting, key, own);
  return own.value;
}

/** False when nobody is signed in, or when there is no room: that stops nothing that the user does. */
export function writeOwnedRecord(key: string, value: unknown): boolean {
  const ownerSub = tokenStorage.getUserSub();
  if (ownerSub === undefined) return false;
  // That of another account makes room.
  readOwnedRecord(key);
  return storage.keep(key, { ownerSub, value });
}

export function deleteOwnedRecord(key: string): void {
  if (readOwnedRecord(key) !== undefined) storage.delete(key);
}
