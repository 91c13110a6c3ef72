import type { CenterTask } from "./records.ts";

type Sample = { time: number; value: number };

/** Longer than the device's own tasks are asked for, so that theirs have a speed, too. */
export const SPEED_WINDOW_MS = 6000;
const WARM_UP_MS = 400;

/** What tasks have moved in the last seconds, so that the speed on show neither jumps nor lies. */
export class TransferSpeedTracker {
  readonly #window: number;
  readonly #bytes = new Map<string, Sample[]>();
  readonly #engine = new Map<string, Sample[]>();

  constructor(window = SPEED_WINDOW_MS) {
    this.#window = window;
  }

  get size(): number {
    return new Set([...this.#bytes.keys(), ...this.#engine.keys()]).size;
  }

  /** Bytes in a second; nothing until enough time has passed. */
  update(id: string, bytes: number, time: number): number | undefined {
    if (!Number.isFinite(bytes) || bytes < 0) return undefined;
    const samples = this.#samplesFor(this.#bytes, id, time);
    // It has begun anew, or went back to what the other side has.
    while (samples.length && samples.at(-1)!.value > bytes) samples.pop();
    this.#add(samples, { time, value: bytes });
    const [first] = samples;
    const span = time - first!.time;
    return span < WARM_UP_MS ? undefined : Math.max(0, ((bytes - first!.value) * 1000) / span);
  }

  updateEngine(id: string, speed: number, time: number): number | undefined {
    if (!Number.isFinite(speed) || speed <= 0) return undefined;
    const samples = this.#samplesFor(this.#engine, id, time);
    this.#add(samples, { time, value: speed });
    return samples.reduce((sum, { value }) => sum + value, 0) / samples.length;
  }

  reportsBytes(id: string): boolean {
    return this.#bytes.has(id);
  }

  remove(id: string): void {
    this.#bytes.delete(id);
    this.#engine.delete(id);
  }

  retain(ids: ReadonlySet<string>): void {
    for (const id of [...this.#bytes.keys(), ...this.#engine.keys()]) if (!ids.has(id)) this.remove(id);
  }

  clear(): void {
    this.retain(new Set());
  }

  #samplesFor(all: Map<string, Sample[]>, id: string, time: number): Sample[] {
    const known = all.get(id);
    // The clock went back.
    if (known && (known.at(-1)?.time ?? 0) <= time) return known;
    const samples: Sample[] = [];
    all.set(id, samples);
    return samples;
  }

  #add(samples: Sample[], sample: Sample): void {
    samples.push(sample);
    while (samples.length > 1 && samples[0]!.time < sample.time - this.#window) samples.shift();
  }
}

/** The speed to show; nothing for a task that doesn't move. */
export function resolveTaskSpeed(task: CenterTask, tracker: TransferSpeedTracker, now: number): number | undefined {
  if (task.status !== "running") {
    tracker.remove(task.id);
    return undefined;
  }
  const byBytes = tracker.update(task.id, task.transferredBytes, now);
  if (tracker.reportsBytes(task.id)) return byBytes;
  return task.speedBytesPerSec === undefined ? undefined : tracker.updateEngine(task.id, task.speedBytesPerSec, now);
}

export function withSpeed(task: CenterTask, tracker: TransferSpeedTracker, now: number): CenterTask {
  const speed = resolveTaskSpeed(task, tracker, now);
  if (speed === task.speedBytesPerSec) return task;
  const { speedBytesPerSec: _, ...plain } = task;
  return speed === undefined ? plain : { ...plain, speedBytesPerSec: speed };
}

/** Over the whole time of a task that has ended. */
export function taskAverageSpeedBytesPerSec(task: CenterTask): number | undefined {
  const { transferredBytes: bytes, createdAt, completedAt } = task;
  const duration = (completedAt ?? Number.NaN) - createdAt;
  return bytes > 0 && duration > 0 ? (bytes * 1000) / duration : undefined;
}
