import { count, filledText, oneOf, or, type ReadBy, readJson, record } from "#shared/readers.ts";

/** What an import keeps of its files: a line each, and a byte for what became of each. */

const file = { rel: filledText(1024), path: filledText(32_768), size: or(count, 0), mtime: or(count, 0) };
const unchangedLine = record(file);
const planLine = record({ ...file, action: or(oneOf("new", "changed", "conflict"), "new" as const) });
export type PlanEntry = ReadBy<typeof planLine>;

export const decodePlanLine = (line: string): PlanEntry | undefined => readJson(line, planLine);
export const decodeUnchangedLine = (line: string) => readJson(line, unchangedLine);

export function isNormalizedAbsolutePosixPath(value: unknown): value is string {
  if (typeof value !== "string" || !value.startsWith("/") || value.includes("\0")) return false;
  return (
    value === "/" ||
    !value
      .slice(1)
      .split("/")
      .some((part) => ["", ".", ".."].includes(part))
  );
}

/** Stored with every import, so these never change. */
export const OUTCOMES = { pending: 0, done: 1, failed: 2, skipped: 3 } as const;
export type Outcome = (typeof OUTCOMES)[keyof typeof OUTCOMES];
const OUTCOME_BITS = 3;
const REPORTED = 128;

/** What became of each file of a plan, and whether the device knows it. */
export class OutcomeMap {
  readonly #bytes: Uint8Array;

  private constructor(bytes: Uint8Array) {
    this.#bytes = bytes;
  }

  static create(size: number): OutcomeMap {
    return new OutcomeMap(new Uint8Array(size));
  }

  static fromBase64(text: string, size: number): OutcomeMap {
    const bytes = new Uint8Array(size);
    if (/^[A-Za-z0-9+/]*={0,2}$/.test(text)) bytes.set(Buffer.from(text, "base64").subarray(0, size));
    return new OutcomeMap(bytes);
  }

  toBase64(): string {
    return Buffer.from(this.#bytes).toString("base64");
  }

  get size(): number {
    return this.#bytes.length;
  }

  outcome(at: number): Outcome {
    return ((this.#bytes[at] ?? 0) & OUTCOME_BITS) as Outcome;
  }

  /** The device has to hear of another outcome again. */
  setOutcome(at: number, outcome: Outcome): void {
    if (at < this.size && this.outcome(at) !== outcome) this.#bytes[at] = outcome;
  }

  reported(at: number): boolean {
    return ((this.#bytes[at] ?? 0) & REPORTED) !== 0;
  }

  setReported(at: number): void {
    if (at < this.size) this.#bytes[at]! |= REPORTED;
  }

  clearReported(): void {
    for (let at = 0; at < this.size; at++) this.#bytes[at]! &= ~REPORTED;
  }

  counts() {
    const found = { done: 0, failed: 0, skipped: 0, pending: 0, unreported: 0 };
    const names = ["pending", "done", "failed", "skipped"] as const;
    for (let at = 0; at < this.size; at++) {
      const outcome = this.outcome(at);
      found[names[outcome]]++;
      if (outcome !== OUTCOMES.pending && !this.reported(at)) found.unreported++;
    }
    return found;
  }
}
