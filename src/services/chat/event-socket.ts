import type { ChatEvent, ChatFrameType } from "#shared/chat-protocol.ts";
import { Listeners } from "#shared/listeners.ts";
import { chatEventReader } from "./chat-frames.ts";
import type { SocketAddress, SocketClient } from "./socket-client.ts";

/** The device says something every half minute. */
export const LONGEST_SILENCE_MS = 75_000;

/** Hears what a device says over one socket. */
export class EventSocket {
  protected readonly socket: SocketClient;
  readonly #handlers = new Map<ChatFrameType, Listeners<[event: ChatEvent]>>();
  #lastFrameAt = 0;
  protected lastInboundFrameAt = 0;

  /** `area` names it in logs. */
  constructor(socket: SocketClient, area: "[chat]" | "[events]") {
    this.socket = socket;
    const read = chatEventReader(area);
    socket.onMessage((frame) => {
      this.#lastFrameAt = this.lastInboundFrameAt = Date.now();
      const event = read(frame);
      if (event) this.#handlers.get(event.type)?.tell(this.completed(event));
    });
    socket.onStatusChange((status) => {
      // Silence counts from here, when no frame has come yet.
      if (status === "connected") this.#lastFrameAt = Date.now();
    });
  }

  /** Settles, and never fails, when the first attempt is over. The address is asked for at each attempt. */
  connect(address: SocketAddress): Promise<void> {
    return this.socket.connect(address);
  }
  disconnect(): void {
    this.socket.disconnect();
  }
  isConnected(): boolean {
    return this.socket.isConnected();
  }
  /** After a longer silence the other side has gone, however open the socket looks: the computer may have slept. */
  isAlive(): boolean {
    return this.isConnected() && Math.abs(Date.now() - this.#lastFrameAt) < LONGEST_SILENCE_MS;
  }
  onClose(handler: (code: number) => void): () => void {
    return this.socket.onClose(handler);
  }
  onReconnectExhausted(handler: () => void): () => void {
    return this.socket.onReconnectExhausted(handler);
  }

  on(type: ChatFrameType, handler: (event: ChatEvent) => void): () => void {
    const handlers = this.#handlers.get(type) ?? new Listeners<[event: ChatEvent]>();
    this.#handlers.set(type, handlers);
    return handlers.add(handler);
  }

  /** When the last frame came, or the socket opened; in milliseconds since 1970, 0 before the first. */
  getLastFrameAt(): number {
    return this.#lastFrameAt;
  }
  /** Without the moment at which the socket opened. */
  getLastInboundFrameAt(): number {
    return this.lastInboundFrameAt;
  }

  /** The event with what the device leaves out. */
  protected completed(event: ChatEvent): ChatEvent {
    return event;
  }
}
