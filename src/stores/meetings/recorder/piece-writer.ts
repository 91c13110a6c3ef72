/** What stays in memory while the disk takes nothing: more than two hours of speech. */
const MOST_WAITING = 64 * 1024 * 1024;
const DELAYS_MS = [200, 500, 1000, 2000, 4000];

type Writes = (piece: Uint8Array) => Promise<unknown>;
export type WriteTrouble = {
  /** Undefined once all is written again. */
  trouble: unknown;
  /** What isn't written will never be. */
  isFinal?: boolean;
};

/** The host has ended the recording, so no further try helps. */
const isOver = (error: unknown): boolean =>
  error instanceof Error &&
  /recording is not active|recording was deleted|scope mismatch|no recording context|cannot be recovered/.test(
    error.message,
  );

/**
 * Hands the pieces of a recording to the host in their order. One that fails comes again until it is written; those
 * behind it wait, so nothing is ever missing in between.
 */
export class PieceWriter {
  readonly #write: Writes;
  readonly #tell: (state: WriteTrouble) => void;
  readonly #waiting: Blob[] = [];
  readonly #settled = new Set<() => void>();
  #bytes = 0;
  #writing = false;
  #failures = 0;
  #wake: (() => void) | undefined;
  /** Nothing more can be written. */
  failed = false;

  constructor(write: Writes, tell: (state: WriteTrouble) => void) {
    this.#write = write;
    this.#tell = tell;
  }

  add(piece: Blob): void {
    if (!piece.size || this.failed) return;
    this.#waiting.push(piece);
    this.#bytes += piece.size;
    if (this.#bytes > MOST_WAITING) this.#giveUp(new Error("too much waits for the disk"));
    else if (!this.#writing) void this.#run();
  }

  /** Settles when everything is written, can't be, or has taken too long; answers whether it is written. */
  async drained(patienceMs?: number): Promise<boolean> {
    this.#wake?.();
    if (this.#waiting.length && !this.failed) {
      await new Promise<void>((resolve) => {
        const timer = patienceMs === undefined ? undefined : setTimeout(resolve, patienceMs);
        this.#settled.add(() => {
          clearTimeout(timer);
          resolve();
        });
      });
    }
    return !this.#waiting.length && !this.failed;
  }

  /** The disk has refused what waits here, and may still take it. */
  get isStuck(): boolean {
    return this.#failures > 0 && !this.failed;
  }

  /** Lets go of what the disk didn't take. */
  end(): void {
    this.failed = true;
    this.#wake?.();
    this.#settle();
  }

  async #run(): Promise<void> {
    this.#writing = true;
    for (let piece = this.#waiting[0]; piece && !this.failed; piece = this.#waiting[0]) {
      try {
        // One after the other: that is what this is for.
        await this.#write(new Uint8Array(await piece.arrayBuffer()));
        this.#waiting.shift();
        this.#bytes -= piece.size;
        if (this.#failures) this.#tell({ trouble: undefined });
        this.#failures = 0;
      } catch (error) {
        if (isOver(error)) this.#giveUp(error);
        else {
          if (!this.#failures) this.#tell({ trouble: error });
          await this.#pause(DELAYS_MS[Math.min(this.#failures++, DELAYS_MS.length - 1)] ?? 0);
        }
      }
    }
    this.#writing = false;
    this.#settle();
  }

  #pause(ms: number): Promise<void> {
    return new Promise((resolve) => {
      const timer = setTimeout(resolve, ms);
      this.#wake = () => {
        clearTimeout(timer);
        resolve();
      };
    });
  }

  #giveUp(error: unknown): void {
    if (this.failed) return;
    this.failed = true;
    this.#tell({ trouble: error, isFinal: true });
    this.#wake?.();
    this.#settle();
  }

  #settle(): void {
    for (const settled of this.#settled) settled();
    this.#settled.clear();
  }
}
