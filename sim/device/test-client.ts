import { WebSocket } from "ws";
import { Listeners } from "#shared/listeners.ts";
import type { ChatEvent, ClientFrameType } from "#shared/chat-protocol.ts";
import { isRecord } from "#shared/readers.ts";
import { claimAddresses } from "../claim-addresses.ts";
import type { BearerCheck, DeviceOptions, SimulatedDevice } from "../device-and-cloud.ts";
import { newWorld, type World } from "../world.ts";
import { startDevice } from "./start.ts";

export const SN = "MVT0000000001";

/** What a client of the device sees, with a cloud that knows one bearer. */
export class TestClient {
  readonly device: SimulatedDevice;
  readonly world: World;
  token = "";
  readonly #sockets: TestSocket[] = [];
  readonly #release: () => Promise<void>;

  constructor(device: SimulatedDevice, world: World, release: () => Promise<void>) {
    this.device = device;
    this.world = world;
    this.#release = release;
  }

  static async start(options: Partial<DeviceOptions> = {}): Promise<TestClient> {
    const world = newWorld();
    const addresses = await claimAddresses();
    const checkBearer = (bearer: string | undefined): BearerCheck =>
      bearer === "good" ? { verdict: "owner", subject: "u1" } : { verdict: "token_missing" };
    const device = await startDevice({
      world,
      cloud: { checkBearer, issueBindToken: (sn) => `bind-${sn}` },
      sn: SN,
      name: "Study",
      host: addresses.hosts[0] ?? "127.0.0.1",
      ...options,
    });
    const client = new TestClient(device, world, addresses.release);
    client.token = await client.exchange("app-1");
    return client;
  }

  async exchange(app_instance_id: string): Promise<string> {
    const headers = { "x-cloud-authorization": "Bearer good" };
    const answer = await this.ask("POST", "/api/v1/auth/exchange", { app_instance_id }, headers);
    return (answer.data as { access_token: string }).access_token;
  }

  fetch(method: string, path: string, body?: unknown, headers: Record<string, string> = {}, port = 0) {
    const { host, port: lanPort } = this.device;
    return fetch(`http://${port ? "127.0.0.1" : host}:${port || lanPort}${path}`, {
      method,
      headers: { authorization: `Bearer ${this.token}`, ...headers },
      ...(body !== undefined && { body: typeof body === "string" ? body : JSON.stringify(body) }),
    });
  }

  /** The JSON answer with its HTTP status. */
  async ask(method: string, path: string, body?: unknown, headers?: Record<string, string>) {
    const response = await this.fetch(method, path, body, headers);
    const answer: unknown = await response.json();
    return { ...(isRecord(answer) ? answer : {}), status: response.status } as Record<string, unknown>;
  }

  open(kind: "chat" | "events", query: Record<string, string> = {}): TestSocket {
    const address = new URLSearchParams({
      token: this.token,
      contract_version: "4",
      v: "1",
      ...(kind === "chat" && { resume_v2: "1", send_ack: "1" }),
      ...query,
    });
    const socket = new TestSocket(`ws://${this.device.host}:${this.device.port}/ws/${kind}?${address.toString()}`);
    this.#sockets.push(socket);
    return socket;
  }

  async close(): Promise<void> {
    for (const { socket } of this.#sockets) socket.terminate();
    await this.device.close();
    await this.#release();
  }
}

export class TestSocket {
  readonly socket: WebSocket;
  readonly frames: ChatEvent[] = [];
  /** The close code, or the HTTP status of a refused opening. */
  readonly ended: Promise<number>;
  readonly #watchers = new Listeners();

  constructor(url: string) {
    this.socket = new WebSocket(url);
    this.socket.on("message", (data) => {
      this.frames.push(JSON.parse((data as Buffer).toString("utf8")) as ChatEvent);
      this.#watchers.tell();
    });
    this.ended = new Promise((resolve) => {
      this.socket.on("error", () => {});
      this.socket.on("unexpected-response", (request, response) => {
        resolve(response.statusCode ?? 0);
        request.destroy();
      });
      this.socket.on("close", resolve);
    });
  }

  /** The first frame of this type that fits, once it is there. */
  until(type: string, fits: (data: Record<string, unknown>) => boolean = () => true): Promise<ChatEvent> {
    return new Promise((resolve) => {
      const look = () => {
        const found = this.frames.find((frame) => frame.type === type && fits(frame.data));
        if (!found) return;
        off();
        resolve(found);
      };
      const off = this.#watchers.add(look);
      look();
    });
  }

  async send(type: ClientFrameType | "ping", data: Record<string, unknown>): Promise<void> {
    if (this.socket.readyState === WebSocket.CONNECTING)
      await new Promise((resolve) => this.socket.once("open", resolve));
    this.socket.send(JSON.stringify({ type, data }));
  }
}
