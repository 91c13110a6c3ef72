import type { Readable, Writable } from "node:stream";

export type Parameters = Record<string, unknown>;
export type ProtocolEvent = { method: string; params: Parameters; sessionId: string | undefined };

type Answer = { id: number; result?: Parameters; error?: { message: string } };
type Waiting = { method: string; resolve: (result: Parameters) => void; reject: (error: Error) => void };

/**
 * The browser's debugging protocol over two pipes: JSON texts, each ended by a zero byte. Commands are answered in
 * any order; events come in the order in which they happened.
 */
export class Protocol {
  readonly #out: Writable;
  readonly #onEvent: (event: ProtocolEvent) => void;
  readonly #waiting = new Map<number, Waiting>();
  #lastId = 0;
  #closed = false;

  constructor(pipes: { out: Writable; in: Readable }, onEvent: (event: ProtocolEvent) => void) {
    this.#out = pipes.out;
    this.#onEvent = onEvent;
    // A browser that is gone shows as the end of the pipe; the write error says nothing more.
    pipes.out.on("error", () => this.close());
    pipes.in.on("error", () => this.close());
    pipes.in.on("end", () => this.close());
    readMessages(pipes.in, (message) => this.#receive(message));
  }

  send<Result = Parameters>(method: string, params: Parameters = {}, sessionId?: string): Promise<Result> {
    if (this.#closed) return Promise.reject(new BrowserGone(method));
    const id = ++this.#lastId;
    const answer = new Promise<Parameters>((resolve, reject) => this.#waiting.set(id, { method, resolve, reject }));
    this.#out.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    return answer as Promise<Result>;
  }

  close(): void {
    this.#closed = true;
    for (const { method, reject } of this.#waiting.values()) reject(new BrowserGone(method));
    this.#waiting.clear();
  }

  #receive(message: string): void {
    const parsed = JSON.parse(message) as Answer | ProtocolEvent;
    if ("method" in parsed) {
      this.#onEvent(parsed);
      return;
    }
    const waiting = this.#waiting.get(parsed.id);
    this.#waiting.delete(parsed.id);
    if (parsed.error) waiting?.reject(new Error(`${waiting.method}: ${parsed.error.message}`));
    else waiting?.resolve(parsed.result ?? {});
  }
}

export class BrowserGone extends Error {
  constructor(method: string) {
    super(`the browser is gone (${method})`);
  }
}

function readMessages(input: Readable, onMessage: (message: string) => void): void {
  // Pieces are joined once per message, so a message of many megabytes costs no more than its length.
  let pieces: Buffer[] = [];
  input.on("data", (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      pieces.push(chunk.subarray(start, end));
      const message = (pieces.length === 1 ? pieces[0] : Buffer.concat(pieces))?.toString() ?? "";
      pieces = [];
      start = end + 1;
      onMessage(message);
    }
    if (start < chunk.length) pieces.push(chunk.subarray(start));
  });
}
