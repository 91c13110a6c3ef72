import { Effort, frameInterval } from "./frames.ts";

/** What the picture wants right now. */
export interface PictureNeeds {
  /** Somebody moves the picture or a piece in it: that has to follow at once. */
  isInHand: boolean;
  isAlive: boolean;
  /** Behind the loading sign a picture now and then is enough, and at first none: the models have the time. */
  isLoading: boolean;
  /** What a frame takes now tells something: the first ones also prepare everything. */
  isUsual: boolean;
}
export interface PaceOptions {
  needs(this: void, time: number, hasChanged: boolean): PictureNeeds;
  /** Draws one frame, or finds that it can't be drawn yet. */
  draw(this: void, time: number): boolean;
  /** From now on everything is drawn, or only what can be drawn quickly. */
  onEffort(this: void, isFull: boolean): void;
  /** No frame can be drawn, now or any more. */
  onFailure(this: void, error: unknown): void;
}
const WHILE_LOADING_MS = 1500;
const FAILING_MS = 3000;
const REPORT_MS = 60_000;

/** When the next frame is drawn, and how much it may cost. */
export class Pace {
  readonly #options: PaceOptions;
  readonly #effort = new Effort();
  readonly #reported = new Map<string, number>();
  #frame = 0;
  #hasChanged = true;
  #isResting = true;
  #drawnAt = performance.now();
  #drawnWellAt = 0;
  /** When a frame was begun whose end nobody has seen yet. */
  #begunAt: number | undefined;
  #lastCost = 0;
  framesDrawn = 0;

  constructor(options: PaceOptions) {
    this.#options = options;
  }

  get isFull(): boolean {
    return this.#effort.isFull;
  }

  /** Something is new: the next frame shows it. */
  ask = (): void => {
    this.#hasChanged = true;
    if (!this.#frame && !this.#isResting) this.#frame = requestAnimationFrame(this.#run);
  };

  begin(isBack = false): void {
    if (!this.#isResting) return;
    this.#isResting = false;
    // Where drawing is slow, it takes a breath between two frames: not before the first one that somebody comes back for.
    if (isBack) this.#drawnAt = -Infinity;
    this.ask();
  }
  rest(): void {
    this.#isResting = true;
    cancelAnimationFrame(this.#frame);
    this.#frame = 0;
    this.forget();
  }
  /** The time away isn't what the last frame took. */
  forget(): void {
    this.#begunAt = undefined;
  }

  readonly #run = (time: number): void => {
    this.#frame = 0;
    if (this.#begunAt !== undefined) this.#learn(performance.now() - this.#begunAt, time);
    const { isInHand, isAlive, isLoading } = this.#options.needs(time, this.#hasChanged);
    const interval = frameInterval({
      cost: this.#effort.cost,
      isDragging: isInHand,
      isAlive,
      hasChanged: this.#hasChanged,
      hasFocus: document.hasFocus(),
      isHidden: document.hidden,
    });
    if (interval === Infinity) return;
    // A frame that comes a moment early is better than one that waits for the next.
    const wait = isLoading ? Math.max(interval, WHILE_LOADING_MS, 4 * this.#lastCost) : interval;
    if (time - this.#drawnAt >= wait - 4) {
      this.#drawnAt = time;
      this.#hasChanged = false;
      this.#begunAt = performance.now();
      this.#draw(time);
    }
    if (!this.#frame && !this.#isResting) this.#frame = requestAnimationFrame(this.#run);
  };

  #learn(latest: number, time: number): void {
    this.#begunAt = undefined;
    // A single long one was the computer's sleep, or somebody else's work.
    const usual = Math.min(latest, this.#lastCost);
    this.#lastCost = latest;
    if (!this.#options.needs(time, this.#hasChanged).isUsual || !this.#effort.learn(usual, time)) return;
    this.#hasChanged = true;
    this.#options.onEffort(this.#effort.isFull);
  }

  #draw(time: number): void {
    try {
      if (!this.#options.draw(time)) {
        this.#hasChanged = true;
        return;
      }
      this.framesDrawn++;
      this.#drawnWellAt = time;
    } catch (error) {
      this.#report(error, time);
    }
  }

  /** A frame that fails once is nothing. Who fails all the time is told once a minute, and then given up. */
  #report(error: unknown, time: number): void {
    const message = String(error);
    if (time - (this.#reported.get(message) ?? -Infinity) >= REPORT_MS) {
      this.#reported.set(message, time);
      console.warn("[agent-office] a frame failed:", error);
    }
    const isFirst = this.framesDrawn === 0;
    if (!isFirst && time - this.#drawnWellAt < FAILING_MS) return;
    this.rest();
    this.#options.onFailure(error);
  }
}
