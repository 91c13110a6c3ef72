import { randomUUID } from "node:crypto";
import type { Page } from "#platform/shell.ts";

/** Far beyond any refresh; a page that hangs must not sign out all the others. */
const LONGEST_LEASE = 60_000;

type Lease = { id: string; page: Page; end: () => void; ended: Promise<void> };
type Waiting = { page: Page; grant: (lease: string) => void; refuse: (error: Error) => void };

/** Lets one page at a time refresh the session's tokens. A lease ends with its document at the latest. */
export class RefreshLock {
  #lease: Lease | undefined;
  #waiting: Waiting[] = [];
  #disposed = false;

  acquire(page: Page): Promise<string> {
    return new Promise((grant, refuse) => {
      this.#waiting.push({ page, grant, refuse });
      this.#next();
    });
  }

  release(page: Page, id: string): void {
    if (this.#lease?.id === id && this.#lease.page === page) this.#lease.end();
  }

  /**
   * A page that is closed while it refreshes can lose the new tokens, and with them the sign-in. Answers nothing when
   * closing is safe now, else a promise for the moment when it is.
   */
  waitForSafeClose(page: Page | undefined): Promise<void> | undefined {
    return page && this.#lease?.page === page ? this.#lease.ended : undefined;
  }

  /** The end of the lease that any page holds now. */
  get busy(): Promise<void> | undefined {
    return this.#lease?.ended;
  }

  dispose(): void {
    this.#disposed = true;
    this.#lease?.end();
    this.#next();
  }

  #next(): void {
    if (this.#disposed) {
      for (const { refuse } of this.#waiting.splice(0)) refuse(new Error("The application is ending"));
      return;
    }
    while (!this.#lease) {
      const next = this.#waiting.shift();
      if (!next) return;
      if (next.page.life.ended) next.refuse(new Error("The page is gone"));
      else next.grant(this.#lend(next.page));
    }
  }

  #lend(page: Page): string {
    const { promise: ended, resolve } = Promise.withResolvers<void>();
    const end = () => {
      if (this.#lease !== lease) return;
      clearTimeout(timer);
      this.#lease = undefined;
      resolve();
      this.#next();
    };
    const timer = setTimeout(end, LONGEST_LEASE);
    const lease: Lease = { id: randomUUID(), page, end, ended };
    this.#lease = lease;
    page.life.add(end);
    return lease.id;
  }
}
