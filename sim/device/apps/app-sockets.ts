import type { WebSocket } from "ws";
import { type Device, keptFor } from "../device.ts";

const socketsOf = keptFor(() => new Map<string, Set<WebSocket>>());

/** What one page of an app says, all others that are connected to it hear, and so does itself. */
export function joinApp(device: Device, app: string, socket: WebSocket): void {
  const all = socketsOf(device);
  const others = all.get(app) ?? new Set();
  all.set(app, others.add(socket));
  socket.on("error", () => socket.terminate());
  socket.on("close", () => others.delete(socket));
  socket.on("message", (data) => {
    for (const other of others) other.send((data as Buffer).toString());
  });
}
