import { randomUUID } from "node:crypto";
import type { IncomingMessage } from "node:http";
import type { Page } from "#platform/shell.ts";
import type { StreamPiece } from "#shared/bridge/web-service-calls.ts";
import type { Scope } from "#shared/scope.ts";

type OpenStream = {
  page: Page;
  /** The operation that opened it. */
  operationId: string;
  chunks: AsyncIterator<Buffer>;
  /** Read from the device, not yet taken by the page. */
  pending: Buffer;
  received: number;
  maxBytes: number;
  /** The longest silence of the device while the page waits for it. */
  silenceMs: number;
  reading: boolean;
  isLate: boolean;
  scope: Scope;
};

const LARGEST_PIECE = 48 * 1024;

/** Answers of devices that pages read piece by piece, as fast as they like. */
export class EventStreams {
  readonly #open = new Map<string, OpenStream>();

  /** The scope ends with the stream, and the stream with it. */
  add(
    page: Page,
    response: IncomingMessage,
    scope: Scope,
    limits: Pick<OpenStream, "operationId" | "maxBytes" | "silenceMs">,
  ): string {
    const id = randomUUID();
    const chunks = (response as AsyncIterable<Buffer>)[Symbol.asyncIterator]();
    const pending = Buffer.alloc(0);
    const state = { received: 0, reading: false, isLate: false };
    this.#open.set(id, { page, chunks, pending, scope, ...limits, ...state });
    scope.add(() => {
      this.#open.delete(id);
      response.destroy();
    });
    return id;
  }

  async read(page: Page, id: string): Promise<StreamPiece> {
    if (!id) return failed("invalid stream");
    const stream = this.#open.get(id);
    if (stream?.page !== page) return failed("stream unavailable");
    if (stream.reading) return failed("stream read already in progress");
    stream.reading = true;
    try {
      if (!stream.pending.length && !(await this.#more(stream))) {
        stream.scope.end();
        return { kind: "end" };
      }
      const piece = stream.pending.subarray(0, LARGEST_PIECE);
      stream.pending = stream.pending.subarray(piece.length);
      return { kind: "chunk", chunkBase64: piece.toString("base64") };
    } catch {
      stream.scope.end();
      return failed(stream.isLate ? "stream timed out" : "stream failed");
    } finally {
      stream.reading = false;
    }
  }

  close(page: Page, id: string): void {
    const stream = this.#open.get(id);
    if (stream?.page === page) stream.scope.end();
  }

  /** False when the operation has opened none. */
  closeOf(page: Page, operationId: string): boolean {
    const stream = [...this.#open.values()].find((one) => one.page === page && one.operationId === operationId);
    stream?.scope.end();
    return stream !== undefined;
  }

  /** False at the end. */
  async #more(stream: OpenStream): Promise<boolean> {
    const timer = setTimeout(() => {
      stream.isLate = true;
      stream.scope.end();
    }, stream.silenceMs);
    try {
      const { done, value } = await stream.chunks.next();
      if (done) return false;
      stream.received += value.length;
      if (stream.received > stream.maxBytes) throw new Error("too long");
      stream.pending = value;
      return true;
    } finally {
      clearTimeout(timer);
    }
  }
}

const failed = (message: string): StreamPiece => ({ kind: "error", message });
