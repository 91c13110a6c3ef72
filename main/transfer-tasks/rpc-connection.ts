import { connect, type Socket } from "node:net";
import { setImmediate as afterAllThatWaits } from "node:timers/promises";
import { isRecord } from "#shared/readers.ts";

type Pending = { resolve: (result: unknown) => void; reject: (error: Error) => void; timer: NodeJS.Timeout };

export type Frames = {
  /** A notification; requests of the other side also have an id. */
  onCall: (method: string, params: Record<string, unknown>, id: unknown) => void;
  onClosed: () => void;
};

/** One line of calls to the sidecar. Ids go on over all lines, so a late answer can't be taken for another's. */
let lastId = 0;

export class RpcConnection {
  readonly #socket: Socket;
  readonly #pending = new Map<number, Pending>();
  #isOpen = true;

  private constructor(socket: Socket, { onCall, onClosed }: Frames) {
    this.#socket = socket;
    // The close that follows an error does the work.
    socket.on("error", () => {});
    void this.#listen(onCall).catch(() => {});
    socket.once("close", () => {
      if (this.#isOpen) onClosed();
    });
  }

  static async open(port: number, timeoutMs: number, frames: Frames): Promise<RpcConnection> {
    const socket = connect({ port, host: "127.0.0.1", noDelay: true });
    await new Promise<void>((resolve, reject) => {
      const timer = setTimeout(() => socket.destroy(new Error("sidecar connect timeout")), timeoutMs);
      socket.once("error", reject).once("connect", resolve);
      socket.once("connect", () => clearTimeout(timer)).once("close", () => clearTimeout(timer));
    });
    return new RpcConnection(socket, frames);
  }

  get isOpen(): boolean {
    return this.#isOpen && this.#socket.writable;
  }

  call(method: string, params: object, timeoutMs: number): Promise<unknown> {
    const id = ++lastId;
    return new Promise((resolve, reject) => {
      const settle = (error: Error) => {
        clearTimeout(timer);
        if (this.#pending.delete(id)) reject(error);
      };
      const timer = setTimeout(() => settle(new Error(`sidecar call timeout: ${method}`)), timeoutMs);
      this.#pending.set(id, { resolve, reject, timer });
      this.#write({ id, method, params }, (error) => error && settle(error));
    });
  }

  answer(id: unknown, outcome: { result: unknown } | { error: { code: number; message: string } }): void {
    if (this.isOpen) this.#write({ id, ...outcome });
  }

  /** Whoever waits for an answer gets this error. */
  end(error: Error): void {
    if (!this.#isOpen) return;
    this.#isOpen = false;
    this.#socket.destroy();
    for (const { reject, timer } of this.#pending.values()) {
      clearTimeout(timer);
      reject(error);
    }
    this.#pending.clear();
  }

  #write(frame: object, done?: (error: Error | null | undefined) => void): void {
    this.#socket.write(`${JSON.stringify({ jsonrpc: "2.0", ...frame })}\n`, done);
  }

  async #listen(onCall: Frames["onCall"]): Promise<void> {
    let text = "";
    for await (const chunk of this.#socket.setEncoding("utf8") as AsyncIterable<string>) {
      text += chunk;
      // A long frame comes in many pieces; only one of them ends it.
      if (!chunk.includes("\n")) continue;
      const lines = text.split("\n");
      text = lines.pop() ?? "";
      for (const line of lines) {
        if (!this.#isOpen) return;
        // Whoever waits for an answer hears it before what was said after it; else an old list hides a newer report.
        if (this.#hear(line.trim(), onCall) === "answer") await afterAllThatWaits();
      }
    }
  }

  #hear(line: string, onCall: Frames["onCall"]): "answer" | undefined {
    let frame: unknown;
    try {
      frame = JSON.parse(line);
    } catch {
      return undefined;
    }
    if (!isRecord(frame)) return undefined;
    const { id, method, params, result, error } = frame;
    if (typeof method === "string") {
      onCall(method, isRecord(params) ? params : {}, id);
      return undefined;
    }
    const pending = this.#pending.get(Number(id));
    if (!pending || id === null || id === undefined) return undefined;
    this.#pending.delete(Number(id));
    clearTimeout(pending.timer);
    if (isRecord(error)) pending.reject(new Error(`sidecar rpc ${String(error["code"])}: ${String(error["message"])}`));
    else pending.resolve(result);
    return "answer";
  }
}
