import type { Sessions } from "#platform/sessions.ts";
import type { Scope } from "#shared/scope.ts";

/**
 * Shows an outside sign-in page until it calls back, in a session of its own, which is forgotten whatever comes of it.
 * One attempt at a time.
 */
export class CallbackWindow {
  readonly #sessions: Sessions;
  readonly #height: number;
  #cancel: (() => void) | undefined;

  constructor(sessions: Sessions, height: number) {
    this.#sessions = sessions;
    this.#height = height;
  }

  cancel(): void {
    this.#cancel?.();
  }

  /**
   * Answers what `read` finds in the address of the callback, of which nothing is asked then. Undefined when the user
   * closes the window, its owner ends, or another attempt begins.
   */
  async show<Found>(
    owner: Scope,
    address: string,
    read: (address: string) => Found | undefined,
  ): Promise<Found | undefined> {
    this.cancel();
    const { promise, resolve, reject } = Promise.withResolvers<Found | undefined>();
    promise.catch(() => {});
    const cancel = () => resolve(undefined);
    this.#cancel = cancel;
    owner.add(cancel);
    const session = await this.#sessions.temporary();
    session.setFilter((wanted) => {
      try {
        const found = read(wanted);
        if (found === undefined) return true;
        resolve(found);
      } catch (error) {
        reject(error);
      }
      return false;
    });
    try {
      const opened = await session.open(address, { width: 520, height: this.#height });
      opened.onClosed(cancel);
      return await promise;
    } finally {
      if (this.#cancel === cancel) this.#cancel = undefined;
      await session.end();
    }
  }
}
