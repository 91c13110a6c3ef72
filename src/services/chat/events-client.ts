import { EventSocket } from "./event-socket.ts";
import { SocketClient, type SocketStatus } from "./socket-client.ts";

/** The socket on which a device tells of every session of the account. Nothing is ever sent on it. */
export class EventsClient extends EventSocket {
  constructor(socket = new SocketClient({ maxReconnectAttempts: 5, reconnectBaseDelay: 1000 })) {
    super(socket, "[events]");
  }

  onStatusChange(listener: (status: Exclude<SocketStatus, "error">) => void): () => void {
    return this.socket.onStatusChange((status) => {
      if (status !== "error") listener(status);
    });
  }
}

let client: EventsClient | undefined;
export const getEventsClient = (): EventsClient => (client ??= new EventsClient());
