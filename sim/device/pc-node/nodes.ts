import { randomUUID } from "node:crypto";
import type { WebSocket } from "ws";
import { HOST_REPLACED_CODE } from "#shared/pc-node.ts";
import { count, filledText, isRecord, list, readJson, record, text } from "#shared/readers.ts";
import type { Clock } from "../../clock.ts";
import { type Device, keptFor, type Way } from "../device.ts";

const ready = record({
  type: text(16),
  v: count,
  capabilities: list(text(128)),
  node_name: text(),
  platform: text(64),
  host_instance_id: filledText(128),
});
type Ready = NonNullable<ReturnType<typeof ready>>;
type Node = { socket: WebSocket; ready: Ready; nodeId: string };
type Sent = { command: Record<string, unknown>; results: Record<string, unknown>[]; by: number };

export type PcAnswer = Record<string, unknown> & { id: string; ok: boolean };
export type PcWish = {
  session?: string;
  params?: Record<string, unknown>;
  withinMs?: number;
  /** In place of what a device would say. */
  raw?: Record<string, unknown>;
};

const LATE_MS = 60_000;

/** The owner's computers, on which the device's agents may act. One installation has one place. */
export class PcNodes {
  /** How far the device's clock is ahead, in milliseconds. */
  clockOffset = 0;
  /** Everything that was asked of them, with each result that came. */
  readonly sent: Sent[] = [];
  readonly #clock: Clock;
  readonly #waiting = new Map<string, (answer: PcAnswer) => void>();
  readonly #arrivals = new Set<() => void>();
  readonly #sockets = new Map<WebSocket, Way>();
  #node: Node | undefined;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** The device's clock. */
  now = (): number => this.#clock.now() + this.clockOffset;

  get node(): Ready | undefined {
    return this.#node?.ready;
  }

  join(socket: WebSocket, way: Way): void {
    this.#sockets.set(socket, way);
    socket.on("error", () => socket.terminate());
    socket.on("message", (data) => {
      const frame = readJson((data as Buffer).toString("utf8"), (value) => (isRecord(value) ? value : undefined));
      if (frame?.["type"] === "ready") this.#greet(socket, frame);
      else if (frame?.["type"] === "result" && typeof frame["id"] === "string") this.#hear(frame as PcAnswer);
    });
    socket.on("close", () => {
      this.#sockets.delete(socket);
      if (this.#node?.socket === socket) this.#node = undefined;
    });
  }

  /** Settles as soon as a computer is there. */
  async connected(): Promise<Ready> {
    while (!this.#node) await new Promise<void>((resolve) => this.#arrivals.add(resolve));
    return this.#node.ready;
  }

  /** One way to the device has closed. */
  leave(way: Way): void {
    for (const [socket, taken] of this.#sockets) if (taken === way) socket.terminate();
  }

  /** Asks for something, and answers what the computer says. Without a word from there it is asked again on its next socket. */
  async command(action: string, wish: PcWish = {}): Promise<PcAnswer> {
    const id = randomUUID();
    const { session = "morvane:u1:main:computer", params = {}, withinMs = 20_000, raw } = wish;
    const deadline_ms = this.now() + withinMs;
    const command: Record<string, unknown> = {
      type: "command",
      v: 1,
      id,
      action,
      session_id: session,
      deadline_ms,
      params,
      ...raw,
    };
    this.sent.push({ command, results: [], by: this.#clock.now() + withinMs });
    const answer = new Promise<PcAnswer>((resolve) => this.#waiting.set(String(command["id"]), resolve));
    this.#node?.socket.send(JSON.stringify(command));
    // Nobody waits for ever for a computer that has gone in the middle. One that is there may be slow.
    const end = () => this.#waiting.get(String(command["id"]))?.({ id, ok: false, code: "pc_command_expired" });
    const until = this.#clock.now() + withinMs;
    let giveUp = this.#clock.at(until, () => {
      if (this.#node) giveUp = this.#clock.at(until + LATE_MS, end);
      else end();
    });
    return answer.finally(() => {
      giveUp();
      this.#waiting.delete(String(command["id"]));
    });
  }

  /** The same command once more, as after a lost answer. */
  repeat(id: string): void {
    const known = this.sent.find(({ command }) => command["id"] === id);
    if (known) this.#node?.socket.send(JSON.stringify(known.command));
  }

  /** Ends the socket. The computer finds out, and comes back. */
  cut(code?: number): void {
    if (code === undefined) this.#node?.socket.terminate();
    else this.#node?.socket.close(code);
  }

  #greet(socket: WebSocket, frame: Record<string, unknown>): void {
    const read = ready(frame);
    if (!read) return socket.close(1002);
    if (this.#node && this.#node.socket !== socket) this.#node.socket.close(HOST_REPLACED_CODE);
    const nodeId = `pc_${read.host_instance_id}`;
    this.#node = { socket, ready: read, nodeId };
    const device_time_ms = this.now();
    socket.send(JSON.stringify({ type: "ready_ack", v: 1, node_id: nodeId, device_time_ms }));
    for (const { command, by } of this.sent)
      if (this.#waiting.has(String(command["id"])) && by > this.#clock.now()) socket.send(JSON.stringify(command));
    for (const arrived of this.#arrivals) arrived();
    this.#arrivals.clear();
  }

  #hear(answer: PcAnswer): void {
    this.sent.find(({ command }) => command["id"] === answer.id)?.results.push(answer);
    this.#waiting.get(answer.id)?.(answer);
    this.#waiting.delete(answer.id);
  }
}

export const pcNodesOf = keptFor((device: Device) => new PcNodes(device.world));
