import { createHash, timingSafeEqual } from "node:crypto";
import { createServer, type AddressInfo, type Socket } from "node:net";
import { isRecord } from "#shared/readers.ts";
import { RPC_ERROR } from "#shared/transfer/sidecar-protocol.ts";
import { type Commands, errorOf, greeting } from "./commands.ts";

const FIRST_WORD_MS = 5000;
const LONGEST_FIRST_WORD = 4096;
const LONGEST_FRAME = 256 * 1024 * 1024;
const ORIGIN_MS = 30_000;

const digest = (text: string) => createHash("sha256").update(text).digest();

/**
 * Speaks with the host over this computer's own network. Any program may come to the port; whoever doesn't know the
 * token gets no word, and can't keep the host away.
 */
export class Server {
  readonly #token: Buffer;
  #commands: Commands = {};
  readonly #hosts = new Set<Socket>();
  readonly #asked = new Map<number, { resolve: (origin: string) => void; reject: (error: Error) => void }>();
  #lastId = 0;

  constructor(token: string) {
    this.#token = digest(token);
  }

  /** Answers the port at which it can be asked. */
  async listen(commands: Commands): Promise<number> {
    this.#commands = commands;
    const server = createServer((socket) => this.#accept(socket));
    await new Promise<void>((resolve, reject) => {
      server.once("error", reject);
      server.listen(0, "127.0.0.1", resolve);
    });
    return (server.address() as AddressInfo).port;
  }

  tell(method: string, params: object): void {
    for (const socket of this.#hosts) write(socket, { method, params });
  }

  /** Where the host says that a file route leads now. */
  originOf(fileRouteId: string): Promise<string> {
    const [socket] = this.#hosts;
    if (!socket) return Promise.reject(new Error("nobody knows the way"));
    const id = ++this.#lastId;
    return new Promise<string>((resolve, reject) => {
      const timer = setTimeout(() => reject(new Error("the host doesn't answer")), ORIGIN_MS);
      this.#asked.set(id, { resolve, reject });
      write(socket, { id, method: "file.route", params: { fileRouteId } });
      timer.unref();
    }).finally(() => this.#asked.delete(id));
  }

  #accept(socket: Socket): void {
    socket.setNoDelay(true);
    socket.on("error", () => socket.destroy());
    socket.on("close", () => this.#hosts.delete(socket));
    const late = setTimeout(() => socket.destroy(), FIRST_WORD_MS);
    socket.once("close", () => clearTimeout(late));
    let pieces: Buffer[] = [];
    let length = 0;
    socket.on("data", (chunk: Buffer) => {
      for (let rest = chunk; rest.length && !socket.destroyed;) {
        const end = rest.indexOf(10);
        const piece = end < 0 ? rest : rest.subarray(0, end);
        rest = end < 0 ? rest.subarray(rest.length) : rest.subarray(end + 1);
        pieces.push(piece);
        length += piece.length;
        if (length > (this.#hosts.has(socket) ? LONGEST_FRAME : LONGEST_FIRST_WORD)) {
          socket.destroy();
          return;
        }
        if (end < 0) continue;
        const line = Buffer.concat(pieces).toString("utf8").trim();
        [pieces, length] = [[], 0];
        if (line) this.#hear(socket, line, () => clearTimeout(late));
      }
    });
  }

  #hear(socket: Socket, line: string, known: () => void): void {
    let frame: unknown;
    try {
      frame = JSON.parse(line);
    } catch {
      frame = undefined;
    }
    const { id, method, params, result, error } = isRecord(frame) ? frame : {};
    if (!this.#hosts.has(socket)) {
      const token = isRecord(params) ? params["token"] : undefined;
      const isKnown =
        method === "handshake" && typeof token === "string" && timingSafeEqual(digest(token), this.#token);
      if (!isKnown) {
        socket.destroy();
        return;
      }
      known();
      this.#hosts.add(socket);
      write(socket, { id, result: greeting });
    } else if (typeof method === "string") void this.#answer(socket, id, method, isRecord(params) ? params : {});
    else if (typeof id === "number") {
      const asked = this.#asked.get(id);
      if (typeof result === "string") asked?.resolve(result);
      else asked?.reject(new Error(isRecord(error) ? String(error["message"]) : "no way"));
    }
  }

  async #answer(socket: Socket, id: unknown, method: string, params: Record<string, unknown>): Promise<void> {
    const command = Object.hasOwn(this.#commands, method) ? this.#commands[method] : undefined;
    if (!command) {
      write(socket, { id, error: { code: RPC_ERROR.noMethod, message: `no method ${method.slice(0, 64)}` } });
      return;
    }
    try {
      // What a command changes is reported before its answer.
      write(socket, { id, result: (await command(params)) ?? null });
    } catch (error) {
      write(socket, { id, error: errorOf(error) });
    }
  }
}

function write(socket: Socket, frame: object): void {
  if (socket.writable) socket.write(`${JSON.stringify({ jsonrpc: "2.0", ...frame })}\n`);
}
