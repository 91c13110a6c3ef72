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
    const packed = given.map((argument) =>
      packBytes(argument, (bytes) => {
        const ticket = crypto.randomUUID();
        transfers.push(stream.send(ticket, bytes));
        return ticket;
      }),
    );
    if (!earlier && !transfers.length) return ask(packed);
    const asked = Promise.all([earlier, ...transfers]).then(() => ask(packed));
    const turn = Promise.allSettled([earlier, ...transfers]).finally(() => {
      if (earlier === turn) earlier = undefined;
    });
    earlier = turn;
    return asked;
  };
}

/** Brings in the bytes that an answer names. */
export async function withBytes(answer: unknown, stream: ByteStream): Promise<unknown> {
  const tickets = ticketsIn(answer);
  const bytes = new Map<string, Uint8Array>();
  await Promise.all(tickets.map(async (ticket) => bytes.set(ticket, await stream.fetch(ticket))));
  return unpackBytes(answer, (ticket) => bytes.get(ticket));
}
