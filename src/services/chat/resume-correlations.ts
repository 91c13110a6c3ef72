type Pending = { generation: number; expectedTurnId: string | undefined; sentAt: number };

const MAX_PENDING = 8;
const TTL_MS = 30_000;

/** Tells which "chat.resume" an answer belongs to; the wire has no field for it. */
export class ResumeCorrelations {
  #pending: Pending[] = [];
  #next = 1;
  #reserved: number | undefined;

  /** The next resume that is sent carries this number. */
  reserve(): number {
    this.#reserved ??= this.#next++;
    return this.#reserved;
  }

  /** Runs `send` under the next number, or the one that it had; null when too many answers are out or it refuses. */
  track(send: () => boolean, now: number, expectedTurnId?: string, repeated?: number): number | null {
    this.#pending = this.#pending.filter(({ sentAt }) => now - sentAt <= TTL_MS);
    if (this.#pending.length >= MAX_PENDING) return null;
    const generation = repeated ?? this.#reserved ?? this.#next++;
    if (generation === this.#reserved) this.#reserved = undefined;
    if (!send()) return null;
    this.#pending.push({ generation, expectedTurnId, sentAt: now });
    return generation;
  }

  /** Answers come in order, unless an older one was lost: then the turn that it names tells. */
  take(turnId: unknown): number | undefined {
    const fits = ({ expectedTurnId }: Pending) => !expectedTurnId || !turnId || expectedTurnId === turnId;
    const at = Math.max(this.#pending.findIndex(fits), 0);
    return this.#pending.splice(at, 1)[0]?.generation;
  }

  /** Answers to an earlier socket don't come any more. */
  clear(): void {
    this.#pending = [];
  }
}
