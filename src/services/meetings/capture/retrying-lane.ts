const USUAL_DELAY_MS = 5000;

/** Work that is done again until it succeeds, and never twice at once. */
export type Lane = {
  /** Asks for one more try. Requests during a try lead to exactly one further one. */
  request: () => void;
  clear: () => void;
};

/** `attempt` answers whether it succeeded. After the last of the delays, that one repeats. */
export function retryingLane(
  attempt: () => Promise<boolean>,
  delays: readonly number[],
  isActive: () => boolean,
): Lane {
  let running = false;
  let wanted = false;
  let failures = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const clear = () => {
    clearTimeout(timer);
    timer = undefined;
  };
  const run = async () => {
    running = true;
    let succeeded: boolean;
    do {
      wanted = false;
      // Whoever asks meanwhile has seen something that this try may not know yet.
      succeeded = await attempt().catch(() => false);
    } while (wanted && isActive());
    running = false;
    if (!isActive()) return;
    if (succeeded) failures = 0;
    else {
      const delay = delays[Math.min(failures++, delays.length - 1)] ?? USUAL_DELAY_MS;
      timer = setTimeout(request, delay);
    }
  };
  const request = () => {
    if (!isActive()) return;
    if (running) {
      wanted = true;
      return;
    }
    clear();
    void run();
  };
  return { request, clear };
}
