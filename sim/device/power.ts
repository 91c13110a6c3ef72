export class PowerLost extends Error {}

/** A device's current. What the device does by itself stops between two of its steps when it goes. */
export class Power {
  #isOn = true;
  #stepsLeft = Infinity;
  /** How often it has started. */
  starts = 1;
  readonly #waking = new Set<() => void>();
  readonly #losing = new Set<() => void>();

  get isOn(): boolean {
    return this.#isOn;
  }

  /** What its disk holds stays as it is in that very moment. */
  cut(): void {
    if (!this.#isOn) return;
    this.#isOn = false;
    this.#stepsLeft = Infinity;
    for (const stop of this.#losing) stop();
  }

  back(): void {
    if (this.#isOn) return;
    this.#isOn = true;
    this.starts++;
    for (const begin of this.#waking) begin();
  }

  /** The plug is pulled after so many more steps. */
  cutAfter(steps: number): void {
    this.#stepsLeft = steps;
  }

  /** Between two steps of longer work, which doesn't outlive the start in which it began. */
  step(begun = this.starts): void {
    if (this.#isOn && this.#stepsLeft-- <= 0) this.cut();
    if (!this.#isOn || begun !== this.starts) throw new PowerLost();
  }

  onLoss(stop: () => void): void {
    this.#losing.add(stop);
  }

  /** What a service does when the device starts again. */
  onReturn(begin: () => void): void {
    this.#waking.add(begin);
  }
}
