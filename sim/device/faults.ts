/** What can go wrong with one request. */
export type DeviceFault =
  /** The connection closes before anything ran. */
  | "reset"
  /** It runs, and the connection closes without an answer. */
  | "lost-answer"
  /** The gateway refuses the token before anything ran. */
  | "reject-before-execution"
  /** A range request is answered with the whole file. */
  | "ignore-range"
  /** Every write of the body goes out in two pieces. */
  | "split-writes"
  /** The connection closes after that many bytes of the body. */
  | { cutAfter: number }
  /** Waits at this name before it runs. */
  | { hold: string }
  /** Answers this instead of running. */
  | { status: number; json?: unknown; headers?: Record<string, string> };
