import { connect } from "node:net";

/**
 * Tells at once that the server behind an address has ended, before another one can take the address: a connection without
 * a word ends with its server. One that was never made tells nothing.
 */
export function whenServerEnds(baseUrl: string, onEnd: () => void): () => void {
  const { hostname, port } = new URL(baseUrl);
  const socket = connect({ host: hostname.replace(/^\[|\]$/g, ""), port: Number(port || 80) });
  let stood = false;
  socket.unref();
  socket.on("error", () => {});
  socket.on("connect", () => (stood = true));
  socket.on("end", () => socket.destroy());
  socket.on("close", () => stood && onEnd());
  return () => {
    stood = false;
    socket.destroy();
  };
}
