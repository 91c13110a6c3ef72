import { snKey } from "#shared/device-serial.ts";
import { finite, flag, filledText, isRecord, openRecord, optional, type ReadBy, text } from "#shared/readers.ts";
import type { HostedWay } from "#src/services/local-server/index.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { inTurnAmongWindows } from "#src/utils/window-locks.ts";

/** Whose set-up it is. Every agent has one at a time with each messenger and each way. */
export type Slot = { account: string; deviceSn: string; agentId: string; kind: string; way: HostedWay };

/**
 * Stands in the storage from before the cloud is asked for a binding until nothing of it is left to lose. Keys never stand
 * there, and of the cloud's answers only what a window needs that is opened again.
 */
const receipt = openRecord({
  /** The same request makes the same binding, however often it is sent. */
  requestId: filledText(128),
  createdAt: finite,
  bindingId: optional(filledText(256)),
  /** The device has taken it over. */
  isHandedOver: optional(flag),
  reopen: optional(openRecord({ address: optional(text(8192)), pairCode: optional(text(64)), until: finite })),
});
export type Receipt = ReadBy<typeof receipt>;

const PREFIX: Record<HostedWay, string> = {
  official: STORAGE_KEYS.officialIMRecovery,
  managed: STORAGE_KEYS.managedBYORequests,
};
const keyOf = ({ account, deviceSn, agentId, kind, way }: Slot): string =>
  PREFIX[way] + JSON.stringify([account, snKey(deviceSn), agentId, kind]);

/** "damaged" is an open set-up of which nobody knows more. */
export function readReceipt(slot: Slot): Receipt | "damaged" | undefined {
  const stored = storage.readObject(keyOf(slot));
  if (stored.kind === "absent") return undefined;
  const known = stored.kind === "ok" ? receipt(stored.value) : undefined;
  if (!known) return "damaged";
  if (!known.reopen || known.reopen.until > Date.now()) return known;
  const { reopen: _, ...rest } = known;
  return rest;
}

/** Begins a set-up, or answers the one that another window has begun meanwhile. */
export const reserveReceipt = (slot: Slot): Promise<Receipt | "damaged"> =>
  inTurnAmongWindows(keyOf(slot), async () => {
    const standing = readReceipt(slot);
    if (standing) return standing;
    const fresh = { requestId: crypto.randomUUID(), createdAt: Date.now() };
    storage.setObject(keyOf(slot), fresh);
    await storage.onDisk().catch((error: unknown) => {
      // Nothing was asked for yet, so nothing is open.
      storage.delete(keyOf(slot));
      throw error;
    });
    return fresh;
  });

/** Adds what is known now. Undefined when the set-up is no longer this one. */
export const extendReceipt = (
  slot: Slot,
  { requestId }: Receipt,
  more: Partial<Receipt>,
): Promise<Receipt | undefined> =>
  inTurnAmongWindows(keyOf(slot), async () => {
    const standing = readReceipt(slot);
    if (!isRecord(standing) || standing.requestId !== requestId) return undefined;
    const next = { ...standing, ...more };
    storage.setObject(keyOf(slot), next);
    await storage.onDisk();
    return next;
  });

/** Forgets this set-up, and no other that has begun since. */
export const clearReceipt = (slot: Slot, known: Receipt | "damaged"): Promise<void> =>
  inTurnAmongWindows(keyOf(slot), async () => {
    const standing = readReceipt(slot);
    const isSame = isRecord(standing) && isRecord(known) ? standing.requestId === known.requestId : standing === known;
    if (isSame) storage.delete(keyOf(slot));
  });

/** The open set-ups of one account on one device. */
export function openSlots(account: string, deviceSn: string): Slot[] {
  const sn = snKey(deviceSn);
  return storage.keys().flatMap((key) => {
    const way = (["official", "managed"] as const).find((one) => key.startsWith(PREFIX[one]));
    if (!way) return [];
    try {
      const [owner, device, agentId, kind] = JSON.parse(key.slice(PREFIX[way].length)) as string[];
      return owner === account && device === sn && agentId && kind ? [{ account, deviceSn, agentId, kind, way }] : [];
    } catch {
      return [];
    }
  });
}
