import type { GuestState } from "#shared/pc-node.ts";
import { BoundedMap } from "#shared/bounded-map.ts";
import { waitAtMost, withinTime } from "#shared/within-time.ts";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";

export type BrowserGuestRecord = {
  sessionId: string;
  /** The user looks at it; else it is parked. */
  presented: boolean;
  busy: boolean;
  lastUsedAt: number;
};

const MOST_PARKED = 15;
const IDLE_MS = 15 * 60_000;
const REGISTRATION_MS = 30_000;
const RESTORE_MS = 15_000;

/** Which parked pages go, so that at most 15 are left. One in which a command runs never does. */
export function selectGuestsToDiscard(
  records: readonly BrowserGuestRecord[],
  now: number,
  limit = MOST_PARKED,
  idleMs = IDLE_MS,
): string[] {
  const parked = records.filter(({ presented }) => !presented);
  const free = parked.filter(({ busy }) => !busy).toSorted((a, b) => a.lastUsedAt - b.lastUsedAt);
  const idle = free.filter(({ lastUsedAt }) => now - lastUsedAt >= idleMs);
  const recent = free.slice(idle.length);
  const tooMany = Math.max(0, parked.length - idle.length - limit);
  return [...idle, ...recent.slice(0, tooMany)].map(({ sessionId }) => sessionId);
}

type Host = NonNullable<DesktopBridge["browserHost"]>;
type Guest = BrowserGuestRecord & { running: number; registered: Promise<void>; address: string };

/** The pages in which agents work here, one for each of their sessions. The host draws and steers them. */
export class GuestPages {
  readonly #host: () => Host | undefined;
  readonly #onChange: () => void;
  readonly #guests = new Map<string, Guest>();
  /** What was put away, and where it was. */
  readonly #addresses = new BoundedMap<string, string>(500);

  constructor(host: () => Host | undefined, onChange: () => void) {
    this.#host = host;
    this.#onChange = onChange;
  }

  get records(): readonly BrowserGuestRecord[] {
    return [...this.#guests.values()];
  }

  /**
   * Runs a command in the session's page, which comes back first if it was put away. `goesElsewhere` leaves what it
   * showed alone.
   */
  async use<T>(
    sessionId: string,
    partition: string,
    deadline: number,
    goesElsewhere: boolean,
    work: () => Promise<T>,
  ): Promise<T> {
    const guest = this.#guests.get(sessionId) ?? this.#create(sessionId, partition);
    guest.running++;
    guest.busy = true;
    this.#onChange();
    try {
      await waitForGuestRegistration(guest.registered, deadline);
      if (goesElsewhere) this.#addresses.delete(sessionId);
      else await this.#restore(sessionId);
      return await work();
    } finally {
      guest.running--;
      guest.busy = guest.running > 0;
      guest.lastUsedAt = Date.now();
      this.discard();
      this.#onChange();
    }
  }

  has = (sessionId: string): boolean => this.#guests.has(sessionId) || this.#addresses.has(sessionId);

  /** The user looks at the page, or no longer. One that was put away comes back. */
  present(sessionId: string, presented: boolean, partition?: string): void {
    if (presented && partition && !this.#guests.has(sessionId) && this.#addresses.has(sessionId))
      void this.use(sessionId, partition, Date.now() + REGISTRATION_MS, false, async () => {}).catch(() => {});
    const guest = this.#guests.get(sessionId);
    if (!guest) return;
    guest.presented = presented;
    guest.lastUsedAt = Date.now();
    if (!presented) this.discard();
  }

  /** An empty page, which the user leads somewhere. The session's agent finds it there. */
  open(sessionId: string, partition: string): void {
    if (this.#guests.has(sessionId)) return;
    this.#addresses.delete(sessionId);
    this.#create(sessionId, partition);
    this.#onChange();
  }

  /** To an address that the user has typed. False when it can't be loaded. */
  async lead(sessionId: string, address: string): Promise<boolean> {
    try {
      await this.#guests.get(sessionId)?.registered;
      return (await this.#host()?.load?.({ session_id: sessionId, address })) ?? false;
    } catch {
      return false;
    }
  }

  shows({ session_id, address }: Pick<GuestState, "session_id" | "address">): void {
    const guest = this.#guests.get(session_id);
    if (guest) guest.address = address;
  }

  gone(sessionId: string): void {
    if (this.#guests.delete(sessionId)) this.#onChange();
  }

  close(sessionId: string): void {
    this.#addresses.delete(sessionId);
    this.#host()?.close?.(sessionId);
    this.gone(sessionId);
  }

  discard(): void {
    for (const sessionId of selectGuestsToDiscard(this.records, Date.now())) {
      const address = this.#guests.get(sessionId)?.address;
      this.#guests.delete(sessionId);
      if (address) this.#addresses.set(sessionId, address);
      this.#host()?.close?.(sessionId);
    }
  }

  forgetAll(): void {
    this.#guests.clear();
    this.#addresses.clear();
    this.#onChange();
  }

  #create(sessionId: string, partition: string): Guest {
    const guest: Guest = {
      sessionId,
      presented: false,
      busy: false,
      running: 0,
      lastUsedAt: Date.now(),
      address: "",
      registered: this.#register(sessionId, partition),
    };
    this.#guests.set(sessionId, guest);
    guest.registered.catch(() => {
      if (this.#guests.get(sessionId) === guest) this.gone(sessionId);
    });
    return guest;
  }

  async #register(session_id: string, partition: string): Promise<void> {
    const host = this.#host();
    const creation_id = await host?.requestGuestCreation?.({ session_id, partition });
    const web_contents_id = creation_id && (await host?.guestAttached?.(creation_id));
    const isRegistered = await host?.registerGuest?.({ creation_id, session_id, web_contents_id });
    if (!isRegistered) throw new Error("browser guest registration failed");
  }

  /** Never fails: a page that can't be loaded again is told by whatever comes next. */
  async #restore(session_id: string): Promise<void> {
    const address = this.#addresses.get(session_id);
    // Taken once, so that two commands don't load it twice.
    if (address === undefined || !this.#addresses.delete(session_id)) return;
    const loading = Promise.resolve(this.#host()?.load?.({ session_id, address }));
    await waitAtMost(RESTORE_MS, loading).catch(() => {});
  }
}

export async function waitForGuestRegistration(registered: Promise<void>, deadline: number): Promise<void> {
  const left = deadline - Date.now();
  if (left <= 0) throw new Error("browser command expired");
  try {
    await withinTime(left, registered, () => new Error("browser guest registration timed out"));
  } catch (error) {
    const isLate = error instanceof Error && error.message.endsWith("timed out");
    throw isLate ? error : new Error("browser guest registration failed");
  }
}
