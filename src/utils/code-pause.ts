/** The time that the cloud wants to pass between two codes to the same address, in milliseconds since 1970. */
export type Pause = { from: number; until: number };

/** A clock that was set back since would make minutes into hours; then the cloud says how long it still takes. */
export const leftOf = (pause: Pause | undefined, now: number): number =>
  pause && now >= pause.from ? Math.max(0, pause.until - now) : 0;
