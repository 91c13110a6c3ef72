import { socketTo } from "./socket-to.ts";

/**
 * Tells at once that the server behind an address has ended, before another one can take the address: a connection without
 * a word ends with its server. The result stops watching.
 */
export function whenServerEnds(baseUrl: string, onEnd: () => void): () => void {
  const socket = socketTo(baseUrl);
  socket.unref().resume();
  // A server that lost its power ends nothing. Whoever has its address a moment later knows nothing of this connection.
  socket.setKeepAlive(true, 1000);
  socket.on("error", () => {});
  socket.on("close", onEnd);
  return () => {
    socket.off("close", onEnd);
    socket.destroy();
  };
}
