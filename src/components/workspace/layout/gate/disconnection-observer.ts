import type { ConnectionSnapshot } from "./connection-snapshot.ts";

/** A device may be gone this long before anyone is told: routes change, and small things restart. */
const OUTAGE_MS = 3000;
/** A timer is never this late on a computer that is awake. */
const ASLEEP_MS = 5000;

export type GatePresentation = {
  /** The device that the gate speaks of. */
  targetSn: string | null;
  blocked: boolean;
};

/** Tells a real outage from a short gap: the same device has to be without a way for three seconds in a row. */
export class WorkspaceDisconnectionObserver {
  readonly #read: () => ConnectionSnapshot;
  readonly #pending: () => boolean;
  readonly #publish: (presentation: GatePresentation) => void;
  #shown: GatePresentation = { targetSn: null, blocked: false };
  #outageSn: string | null = null;
  #lastOnlineSn: string | null = null;
  #elapsed = false;
  #timer: ReturnType<typeof setTimeout> | undefined;

  /** While `pending` holds, the user is trying to connect, and an outage that is shown stays. */
  constructor(
    read: () => ConnectionSnapshot,
    pending: () => boolean,
    publish: (presentation: GatePresentation) => void,
  ) {
    this.#read = read;
    this.#pending = pending;
    this.#publish = publish;
  }

  observe(): void {
    const { targetSn, result, hasRoute, phase } = this.#read();
    const deviceSn = targetSn ?? result?.deviceSn ?? this.#shown.targetSn;
    if (hasRoute) this.#lastOnlineSn = deviceSn;
    if (!this.#pending() && (hasRoute || deviceSn !== this.#outageSn)) this.clear();

    const isLost =
      hasRoute === false || (hasRoute === undefined && phase === "failed" && deviceSn === this.#lastOnlineSn);
    if (deviceSn && !this.#outageSn && isLost) {
      this.#outageSn = deviceSn;
      const begun = Date.now();
      this.#timer = setTimeout(() => {
        // The computer slept meanwhile; the device gets its time anew.
        if (Date.now() - begun > OUTAGE_MS + ASLEEP_MS) this.clear();
        else this.#elapsed = true;
        this.observe();
      }, OUTAGE_MS);
    }
    if (this.#shown.targetSn === deviceSn && this.#shown.blocked === this.#elapsed) return;
    this.#shown = { targetSn: deviceSn, blocked: this.#elapsed };
    this.#publish(this.#shown);
  }

  /** Forgets the outage. */
  clear(): void {
    clearTimeout(this.#timer);
    this.#outageSn = null;
    this.#elapsed = false;
  }
}
