import type { ChatEvent, ChatFrameType } from "#shared/chat-protocol.ts";
import { Listeners } from "#src/utils/listeners.ts";
import { chatEventReader } from "./chat-frames.ts";
import { type SocketAddress, SocketClient, type SocketStatus } from "./socket-client.ts";

/** The socket on which a device tells of every session of the account. Nothing is ever sent on it. */
export class EventsClient {
  readonly #socket: SocketClient;
  readonly #read = chatEventReader("[events]");
  readonly #handlers = new Map<ChatFrameType, Listeners<[event: ChatEvent]>>();
  #lastFrameAt = 0;
  #lastInboundFrameAt = 0;

  constructor(socket = new SocketClient({ maxReconnectAttempts: 5, reconnectBaseDelay: 1000 })) {
    this.#socket = socket;
    socket.onMessage((frame) => this.#dispatch(frame));
    socket.onStatusChange((status) => {
      // Silence counts from here, when no frame has come yet.
      if (status === "connected") this.#lastFrameAt = Date.now();
    });
  }

  /** Settles, and never fails, when the first attempt is over. The address is asked for at each attempt. */
  connect(address: SocketAddress): Promise<void> {
    return this.#socket.connect(address);
  }
  disconnect(): void {
    this.#socket.disconnect();
  }
  isConnected(): boolean {
    return this.#socket.isConnected();
  }

  /** In milliseconds since 1970; 0 before the first. */
  getLastFrameAt = (): number => this.#lastFrameAt;
  /** Without the moment at which the socket opened. */
  getLastInboundFrameAt = (): number => this.#lastInboundFrameAt;

  onStatusChange(listener: (status: Exclude<SocketStatus, "error">) => void): () => void {
    return this.#socket.onStatusChange((status) => {
      if (status !== "error") listener(status);
    });
  }
  onReconnectExhausted(listener: () => void): () => void {
    return this.#socket.onReconnectExhausted(listener);
  }
  onClose(listener: (code: number) => void): () => void {
    return this.#socket.onClose(listener);
  }

  on(type: ChatFrameType, handler: (event: ChatEvent) => void): () => void {
    const handlers = this.#handlers.get(type) ?? new Listeners();
    this.#handlers.set(type, handlers);
    return handlers.add(handler);
  }

  #dispatch(frame: unknown): void {
    this.#lastFrameAt = this.#lastInboundFrameAt = Date.now();
    const event = this.#read(frame);
    if (event) this.#handlers.get(event.type)?.tell(event);
  }
}

let client: EventsClient | undefined;
export const getEventsClient = (): EventsClient => (client ??= new EventsClient());
