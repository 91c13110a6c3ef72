import type { Sessions } from "#platform/sessions.ts";
import type { Scope } from "#shared/scope.ts";

const WINDOW = { width: 520, height: 720 };

/** Shows the sign-in page of something at home in a session of its own, which is forgotten whatever comes of it. */
export class HomeLogin {
  readonly #sessions: Sessions;
  #cancel: (() => void) | undefined;

  constructor(sessions: Sessions) {
    this.#sessions = sessions;
  }

  cancel(): void {
    this.#cancel?.();
  }

  /** Answers the query with which the page calls back; undefined when the user closes it, or another attempt begins. */
  async start(owner: Scope, address: string): Promise<string | undefined> {
    this.cancel();
    const page = new URL(address);
    const callback = URL.parse(page.searchParams.get("redirect_uri") ?? "");
    if (!/^https?:$/.test(page.protocol) || !callback || !/^https?:$/.test(callback.protocol))
      throw new Error("the page doesn't say where it calls back");
    const { promise, resolve } = Promise.withResolvers<string | undefined>();
    const cancel = () => resolve(undefined);
    this.#cancel = cancel;
    owner.add(cancel);
    const session = await this.#sessions.temporary();
    // The callback is recognised before anything is asked of it.
    session.setFilter((wanted) => {
      const url = URL.parse(wanted);
      if (url?.origin !== callback.origin || url.pathname !== callback.pathname) return true;
      resolve(url.search);
      return false;
    });
    try {
      const opened = await session.open(address, WINDOW);
      opened.onClosed(cancel);
      return await promise;
    } finally {
      if (this.#cancel === cancel) this.#cancel = undefined;
      await session.end();
    }
  }
}
