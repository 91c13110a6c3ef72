import type { Page } from "#platform/shell.ts";
import { BoundedMap } from "#shared/bounded-map.ts";
import { isRead } from "#shared/local-http.ts";

type Running = { page: object; cancel: AbortController };

/** The pages' requests under way, by the id under which a page may cancel its own. */
export class PageRequests {
  readonly #running = new Map<string, Running>();
  readonly #writes = new Set<Promise<unknown>>();
  /** Cancelled before they came: the body of a long request may still be on its way here. */
  readonly #early = new BoundedMap<string, object>(256);

  /** Runs until the work ends. When its page goes, a read ends, and a write goes on: the user has asked for it. */
  async run<T>(
    page: Pick<Page, "life">,
    { requestId, method }: { requestId: string; method: string },
    work: (cancelled: AbortSignal) => Promise<T>,
  ): Promise<T> {
    const cancel = new AbortController();
    const running = { page, cancel };
    this.#running.set(requestId, running);
    if (this.#early.get(requestId) === page) cancel.abort(cancelled());
    const life = page.life.child();
    const result = work(cancel.signal);
    if (isRead(method)) life.add(() => cancel.abort(cancelled()));
    else this.#writes.add(result);
    try {
      return await result;
    } finally {
      this.#writes.delete(result);
      life.end();
      if (this.#running.get(requestId) === running) this.#running.delete(requestId);
    }
  }

  /** Settles when no write is under way. */
  async written(): Promise<void> {
    while (this.#writes.size) await Promise.allSettled(this.#writes);
  }

  cancel(page: object, requestId: string): void {
    const running = this.#running.get(requestId);
    if (running?.page === page) running.cancel.abort(cancelled());
    else if (!running) this.#early.set(requestId, page);
  }
}

const cancelled = () => new DOMException("The request was cancelled", "AbortError");
