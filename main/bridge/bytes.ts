import { randomUUID } from "node:crypto";
import type { Page, Shell } from "#platform/shell.ts";
import { BYTES_PATH } from "#shared/bridge/bytes.ts";

/** Long byte arrays on their way between pages and host. They are forgotten with their page. */
export function bytesOfPages(shell: Shell) {
  const waiting = new WeakMap<Page, Map<string, Uint8Array>>();
  const of = (page: Page) => {
    const mine = waiting.get(page) ?? new Map<string, Uint8Array>();
    waiting.set(page, mine);
    return mine;
  };
  const take = (page: Page, ticket: string) => {
    const bytes = of(page).get(ticket);
    of(page).delete(ticket);
    return bytes;
  };

  shell.serve(BYTES_PATH, async (request, from) => {
    const ticket = request.url.slice(request.url.lastIndexOf("/") + 1);
    if (!from) return new Response(null, { status: 403 });
    const { page } = from;
    if (request.method === "POST") {
      of(page).set(ticket, new Uint8Array(await request.arrayBuffer()));
      return new Response(null, { status: 204 });
    }
    const bytes = take(page, ticket);
    // Private answers are among them, which would lie on the disk for whoever signs in next.
    const headers = { "cache-control": "no-store" };
    return bytes ? new Response(bytes as Uint8Array<ArrayBuffer>, { headers }) : new Response(null, { status: 404 });
  });

  return {
    arrivedFrom: (page: Page) => (ticket: string) => take(page, ticket),
    keepFor(page: Page, bytes: Uint8Array): string {
      const ticket = randomUUID();
      of(page).set(ticket, bytes);
      return ticket;
    },
  };
}
