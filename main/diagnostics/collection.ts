const LONGEST_MS = 10_000;
const MOST_AT_ONCE = 8;

export type ReportedEvent = Record<string, unknown> & { event_id: string; type?: "transaction" };

/** The makers' collection of reports. One that is away costs nothing: what it doesn't take now is forgotten. */
export class Collection {
  readonly #address: string;
  readonly #underWay = new Set<AbortController>();

  constructor(address: string) {
    this.#address = address;
  }

  sendEvent(event: ReportedEvent): void {
    const { event_id, type = "event" } = event;
    this.send({ event_id, sent_at: new Date().toISOString() }, { type }, event);
  }

  /** An envelope: what it is, what is in it, and that itself. The collection takes nothing else at its one address. */
  send(...envelope: [header: object, item: object, content: object]): void {
    if (this.#underWay.size >= MOST_AT_ONCE) return;
    const own = new AbortController();
    this.#underWay.add(own);
    void this.#post(
      envelope.map((line) => JSON.stringify(line)).join("\n"),
      AbortSignal.any([own.signal, AbortSignal.timeout(LONGEST_MS)]),
    )
      .catch(() => {})
      .finally(() => this.#underWay.delete(own));
  }

  /** What hasn't left by now stays here. */
  stop(): void {
    for (const one of this.#underWay) one.abort();
  }

  async #post(body: string, signal: AbortSignal): Promise<void> {
    const headers = { "content-type": "application/x-sentry-envelope" };
    const answer = await fetch(this.#address, { method: "POST", redirect: "error", headers, body, signal });
    await answer.body?.cancel();
  }
}
