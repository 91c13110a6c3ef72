const PATIENT_POLL_MS = 20_000;

export type Patience = {
  limitMs: number;
  pollIntervalMs?: number;
  /** Told once when it takes longer than usual. */
  onStillRunning?: () => void;
  /** Nobody looks, so the device isn't asked. */
  isIdle?: () => boolean;
};
type WatchClockOptions = {
  timeoutMs: number;
  fastWindowMs: number;
  fastPollMs: number;
  slowPollMs: number;
  patience?: Patience | undefined;
  /** As while the device installs its firmware. */
  isOnHold?: (() => boolean) | undefined;
  now?: () => number;
};

/** When something that takes long is looked at again: often at first, then rarely, then not any more. */
export function createWatchClock({
  timeoutMs,
  fastWindowMs,
  fastPollMs,
  slowPollMs,
  patience,
  isOnHold,
  now = Date.now,
}: WatchClockOptions) {
  const start = now();
  const deadline = start + timeoutMs;
  const limit = patience ? start + patience.limitMs : deadline;
  let isPatient = false;
  const settleIntoPatience = () => {
    if (isPatient || !patience) return;
    isPatient = true;
    patience.onStillRunning?.();
  };
  return {
    patient: () => isPatient,
    settleIntoPatience,
    holding: () => isOnHold?.() === true || (isPatient && patience?.isIdle?.() === true),
    /** Null when it is over. */
    nextDelay: (): number | null => {
      const time = now();
      if (time >= deadline) {
        if (!patience) return null;
        settleIntoPatience();
      }
      const remaining = limit - time;
      if (remaining <= 0) return null;
      const usual = time - start < fastWindowMs ? fastPollMs : slowPollMs;
      return Math.min(isPatient ? (patience?.pollIntervalMs ?? PATIENT_POLL_MS) : usual, remaining);
    },
  };
}
