import { BoundedMap } from "#shared/bounded-map.ts";
import { filledText, list, optional, record, time } from "#shared/readers.ts";
import { cloudNow } from "#src/utils/qcap/index.ts";
import { readOwnedRecord, subscribeSessionEpochBoundary, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

const MOST = 200;
const CLOCKS_DIFFER_MS = 120_000;
const ids = list(filledText(1200), MOST);
const kept = record({ notices: ids, turns: ids, newest: optional(time) });

/** "pending": the host hasn't answered yet. */
type Delivery = "pending" | "told";

/**
 * What this account has been told already, or has seen happen. It outlives page and application: the same event may
 * come once more, as the cloud's notice of what the device has said, or the other way round.
 */
class Told {
  /** Of the cloud's feed, by id. */
  #notices = new BoundedMap<string, true>(MOST);
  /** Of the device and the feed alike, by fingerprint. */
  #turns = new BoundedMap<string, Delivery>(MOST);
  /** When the newest dealt-with notice was made, by the cloud's clock. */
  #newest = 0;
  #isRead = false;

  forget(): void {
    [this.#notices, this.#turns] = [new BoundedMap(MOST), new BoundedMap(MOST)];
    [this.#newest, this.#isRead] = [0, false];
  }

  hasNotice(id: string): boolean {
    this.#read();
    return this.#notices.has(id);
  }

  addNotices(notices: readonly { id: string; created_at?: string | undefined }[]): void {
    this.#read();
    const now = cloudNow() + CLOCKS_DIFFER_MS;
    for (const { id, created_at: text = "" } of notices) {
      this.#notices.set(id, true);
      const madeAt = Date.parse(text);
      // One from the future would make old news of all that comes before it.
      if (madeAt <= now && madeAt > this.#newest) this.#newest = madeAt;
    }
    this.#write();
  }

  get newest(): number {
    this.#read();
    return this.#newest;
  }

  turn(fingerprint: string): Delivery | undefined {
    this.#read();
    return this.#turns.get(fingerprint);
  }

  setTurn(fingerprint: string, delivery: Delivery | undefined): void {
    this.#read();
    if (delivery) this.#turns.set(fingerprint, delivery);
    else this.#turns.delete(fingerprint);
    if (delivery === "told") this.#write();
  }

  #read(): void {
    if (this.#isRead) return;
    this.#isRead = true;
    const known = kept(readOwnedRecord(STORAGE_KEYS.toldNotices));
    for (const id of known?.notices ?? []) this.#notices.set(id, true);
    for (const fingerprint of known?.turns ?? []) this.#turns.set(fingerprint, "told");
    this.#newest = known?.newest ?? 0;
  }

  #write(): void {
    const turns = [...this.#turns].flatMap(([fingerprint, delivery]) => (delivery === "told" ? [fingerprint] : []));
    writeOwnedRecord(STORAGE_KEYS.toldNotices, { notices: [...this.#notices.keys()], turns, newest: this.#newest });
  }
}

export const told = new Told();
subscribeSessionEpochBoundary(() => told.forget());

/** The same for an event as the device tells of it and for the cloud's notice of it. */
export function localDeliveryFingerprint(
  kind: string | undefined,
  sourceId: string | undefined,
  sessionId: string | undefined,
): string | undefined {
  if (!kind || !sourceId) return undefined;
  // Each device numbers its messages by itself.
  return /^\d+$/.test(sourceId) ? `${kind}:${sessionId ?? ""}:${sourceId}` : `${kind}:${sourceId}`;
}
