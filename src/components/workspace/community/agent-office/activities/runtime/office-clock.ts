/**
 * The office's own time. It stands still while nobody looks, while furniture is moved, and while the computer sleeps:
 * otherwise everybody would get up at the same moment afterwards.
 */
export class OfficeClock {
  readonly #source: () => number;
  readonly #longestStep: number;
  #read: number;
  #passed = 0;
  #isPaused = false;
  #speed = 1;

  constructor(source: () => number = () => performance.now(), longestStep = 10_000) {
    this.#source = source;
    this.#longestStep = longestStep;
    this.#read = source();
  }

  now(): number {
    const read = this.#source();
    const step = read - this.#read;
    this.#read = read;
    if (!this.#isPaused && step > 0 && step <= this.#longestStep) this.#passed += step * this.#speed;
    return this.#passed;
  }

  setPaused(isPaused: boolean): void {
    this.now();
    this.#isPaused = isPaused;
  }

  /** How much faster than outside time passes here. */
  get speed(): number {
    return this.#speed;
  }
  setSpeed(speed: number): void {
    this.now();
    this.#speed = speed;
  }
}
