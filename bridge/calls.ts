import { packBytes, ticketsIn, unpackBytes } from "#shared/bridge/bytes.ts";
import type { ByteStream } from "./byte-stream.ts";

/**
 * Sends the arguments of one member's calls in the order in which the page made them: a short call doesn't overtake an
 * earlier one whose bytes are still on their way.
 */
export function inOrder(
  stream: ByteStream,
): <T>(given: unknown[], ask: (packed: unknown[]) => Promise<T>) => Promise<T> {
  let earlier: Promise<unknown> | undefined;
  return (given, ask) => {
    const transfers: Promise<void>[] = [];
    const flows: [ticket: string, blob: Blob][] = [];
    const packed = given.map((argument) =>
      packBytes(
        argument,
        (bytes) => {
          const ticket = crypto.randomUUID();
          transfers.push(stream.send(ticket, bytes));
          return ticket;
        },
        (blob) => {
          const ticket = crypto.randomUUID();
          flows.push([ticket, blob]);
          return ticket;
        },
      ),
    );
    const begin = () => (flows.length ? beside(flows, stream, () => ask(packed)) : ask(packed));
    if (!earlier && !transfers.length) return begin();
    const asked = Promise.all([earlier, ...transfers]).then(begin);
    const turn = Promise.allSettled([earlier, ...transfers]).finally(() => {
      if (earlier === turn) earlier = undefined;
    });
    earlier = turn;
    return asked;
  };
}

/** The blobs flow for as long as the call lasts. One that can't be read ends it. */
async function beside<T>(
  flows: readonly [ticket: string, blob: Blob][],
  stream: ByteStream,
  ask: () => Promise<T>,
): Promise<T> {
  const over = new AbortController();
  try {
    const unread = flows.map(
      ([ticket, blob]) =>
        new Promise<never>((_, reject) => {
          stream.flow(ticket, blob, over.signal).catch(reject);
        }),
    );
    return await Promise.race([ask(), ...unread]);
  } finally {
    over.abort();
  }
}

/** Brings in the bytes that an answer names. */
export async function withBytes(answer: unknown, stream: ByteStream): Promise<unknown> {
  const tickets = ticketsIn(answer);
  const bytes = new Map<string, Uint8Array>();
  await Promise.all(tickets.map(async (ticket) => bytes.set(ticket, await stream.fetch(ticket))));
  return unpackBytes(answer, (ticket) => bytes.get(ticket));
}
