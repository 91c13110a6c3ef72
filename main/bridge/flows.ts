import type { Page, Shell } from "#platform/shell.ts";
import { FLOWS_PATH } from "#shared/bridge/bytes.ts";
import { Rendezvous } from "#shared/rendezvous.ts";

/** A page begins to send with its call. Only a crowd of its other requests can hold that up. */
const PATIENCE_MS = 60_000;

type Arrived = { pieces: AsyncIterable<Uint8Array>; over: () => void };

/** A blob of a page. It comes at the pace at which it is read, and can be read once. */
export class PageFlow {
  readonly size: number;
  readonly #arrived: () => Promise<Arrived | undefined>;

  constructor(size: number, arrived: () => Promise<Arrived | undefined>) {
    this.size = size;
    this.#arrived = arrived;
  }

  /** Gives exactly `size` bytes or fails, for whoever reads has built upon that length. */
  async *read(): AsyncGenerator<Uint8Array> {
    const arrived = await this.#arrived();
    if (!arrived) throw new Error("The page didn't send what it had named");
    let left = this.size;
    for await (const piece of arrived.pieces) {
      left -= piece.length;
      if (left < 0) break;
      yield piece;
    }
    arrived.over();
    if (left !== 0) throw new Error("The page sent another length than it had named");
  }
}

/** Blobs on their way from pages. Each meets the call that names it. */
export function flowsOfPages(shell: Shell) {
  const rendezvous = new WeakMap<Page, Rendezvous<Arrived>>();
  const of = (page: Page) => {
    const mine = rendezvous.get(page) ?? new Rendezvous<Arrived>();
    rendezvous.set(page, mine);
    return mine;
  };

  shell.serve(FLOWS_PATH, async ({ url, body, signal }, from) => {
    if (!from || !body) return new Response(null, { status: 403 });
    const ticket = url.slice(url.lastIndexOf("/") + 1);
    await new Promise<void>((over) => {
      // What nobody reads to its end is given up by the page, as soon as it has the answer to its call. To cut it off
      // here would look to the page as if the call had failed.
      signal.addEventListener("abort", () => over(), { once: true });
      of(from.page).give(ticket, { pieces: body.values({ preventCancel: true }), over });
    });
    of(from.page).forget(ticket);
    return new Response(null, { status: 204 });
  });

  return {
    of: (page: Page) => (ticket: string, size: number) =>
      new PageFlow(size, () => of(page).take(ticket, AbortSignal.timeout(PATIENCE_MS))),
  };
}
