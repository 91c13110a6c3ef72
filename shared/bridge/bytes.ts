import { fromBase64, toBase64 } from "../base64.ts";
import { count, isRecord, record, text } from "../readers.ts";

/**
 * Between page and host values travel as JSON. Bytes may stand as an argument or answer, or directly in a record that
 * is one. Short ones travel inside the JSON, long ones over a stream with a ticket in their place. So do long texts at
 * these places: as part of a message they would hold up every short one behind it.
 *
 * A blob isn't brought before the call is made. It flows while the host reads it, so a file of any length needs little
 * memory on both sides.
 */
export const BYTES_PATH = "/@bridge/bytes";
export const FLOWS_PATH = "/@bridge/flows";
const LONGEST_INLINE = 32_768;
const LONGEST_INLINE_TEXT = 131_072;
const ticketText = text(64);
const flowTicket = record({ $flow: ticketText, size: count });

/** `keep` stores long bytes for the stream and answers their ticket; `flow` does so for a blob. */
export function packBytes(value: unknown, keep: (bytes: Uint8Array) => string, flow?: (blob: Blob) => string): unknown {
  return withinReach(value, (part) => {
    if (flow && part instanceof Blob) return { $flow: flow(part), size: part.size };
    // UTF-8 has no place for half a character, JSON does.
    if (typeof part === "string" && part.length > LONGEST_INLINE_TEXT && part.isWellFormed())
      return { $ticket: keep(new TextEncoder().encode(part)), text: true };
    if (!(part instanceof Uint8Array)) return part;
    if (part.byteLength > LONGEST_INLINE) return { $ticket: keep(part) };
    return { $bytes: toBase64(part) };
  });
}

/** `fetched` answers the bytes that came for a ticket; undefined when there are none. `flowing` answers a blob's flow. */
export function unpackBytes(
  value: unknown,
  fetched: (ticket: string) => Uint8Array | undefined,
  flowing?: (ticket: string, size: number) => unknown,
): unknown {
  return withinReach(value, (part) => {
    const flow = flowing && flowTicket(part);
    if (flow) return flowing(flow.$flow, flow.size);
    const ticket = ticketOf(part);
    if (ticket !== undefined) return arrived(part, fetched(ticket));
    const inline = isRecord(part) ? part["$bytes"] : undefined;
    return typeof inline === "string" ? fromBase64(inline) : part;
  });
}

export function ticketsIn(value: unknown): string[] {
  const tickets: string[] = [];
  withinReach(value, (part) => {
    const ticket = ticketOf(part);
    if (ticket !== undefined) tickets.push(ticket);
    return part;
  });
  return tickets;
}

const arrived = (ticket: unknown, bytes: Uint8Array | undefined) =>
  bytes && isRecord(ticket) && ticket["text"] ? new TextDecoder("utf-8", { ignoreBOM: true }).decode(bytes) : bytes;

const ticketOf = (part: unknown) => (isRecord(part) ? ticketText(part["$ticket"]) : undefined);

/** Changes the value itself, or else the fields of a record. What needs no change isn't copied. */
function withinReach(value: unknown, change: (part: unknown) => unknown): unknown {
  const changed = change(value);
  if (changed !== value || !isRecord(value) || value instanceof Uint8Array) return changed;
  let copy: Record<string, unknown> | undefined;
  for (const name of Object.keys(value)) {
    const field = change(value[name]);
    if (field !== value[name]) (copy ??= { ...value })[name] = field;
  }
  return copy ?? value;
}
