import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type WebSocket as ServerSocket, WebSocketServer } from "ws";
import { SocketClient, type SocketStatus } from "./socket-client.ts";

let server: WebSocketServer;
let client: SocketClient;

beforeEach(async () => {
  server = new WebSocketServer({ host: "127.0.0.1", port: 0 });
  await once(server, "listening");
  client = new SocketClient({ maxReconnectAttempts: 3, reconnectBaseDelay: 7, reconnectMaxDelay: 20 });
});
afterEach(async () => {
  vi.restoreAllMocks();
  client.disconnect();
  for (const socket of server.clients) socket.terminate();
  await new Promise((closed) => server.close(closed));
});

const address = () => `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
const accepted = async () => ((await once(server, "connection")) as [ServerSocket])[0];
const becomes = (wanted: SocketStatus) =>
  new Promise<void>((resolve) => {
    const stop = client.onStatusChange((status) => {
      if (status !== wanted) return;
      stop();
      resolve();
    });
  });

test("waits longer after each failure, starts anew after a success, and gives up once", async () => {
  const timers = vi.spyOn(globalThis, "setTimeout");
  const waits = () => timers.mock.calls.map(([, ms]) => ms).filter((ms) => ms !== undefined && ms <= 20);
  let refusals = 2;
  const exhausted = vi.fn();
  client.onReconnectExhausted(exhausted);
  const gaveUp = new Promise<void>((resolve) => client.onReconnectExhausted(resolve));
  const open = becomes("connected");
  await client.connect(() => {
    if (refusals-- > 0) throw new Error("no token");
    return address();
  });
  expect(client.isConnected()).toBe(false);
  await open;
  expect(waits()).toEqual([7, 14]);
  refusals = Infinity;
  for (const socket of server.clients) socket.terminate();
  await gaveUp;
  expect([waits(), exhausted.mock.calls.length]).toEqual([[7, 14, 7, 14, 20], 1]);
});

test("an older socket has no say any more, and a closed client stays closed", async () => {
  const frames: unknown[] = [];
  const closed = vi.fn();
  client.onMessage((frame) => frames.push(frame));
  client.onClose(closed);
  const [first] = await Promise.all([accepted(), client.connect(address())]);
  const [second] = await Promise.all([accepted(), client.connect(address())]);
  first.send('"old"');
  second.send('"new"');
  first.close(4426);
  await expect.poll(() => frames).toEqual(["new"]);
  expect([client.isConnected(), client.send({})]).toEqual([true, true]);

  const lost = becomes("disconnected");
  second.terminate();
  await lost;
  const created = vi.spyOn(globalThis, "WebSocket");
  client.disconnect();
  // Set later and for as long, this timer fires after the one that would have opened again.
  await new Promise((later) => setTimeout(later, 7));
  expect([closed.mock.calls, created.mock.calls]).toEqual([[[1006]], []]);
});

test("damaged frames are passed over with a few notes; a failing listener stops nobody", async () => {
  const note = vi.spyOn(console, "debug").mockReturnValue();
  const failure = vi.spyOn(console, "error").mockReturnValue();
  client.onMessage(() => {
    throw new Error("mine");
  });
  const frame = new Promise((resolve) => client.onMessage(resolve));
  const [socket] = await Promise.all([accepted(), client.connect(address())]);
  for (let nth = 0; nth < 30; nth++) socket.send("{half");
  socket.send(new Uint8Array(3));
  socket.send(" ".repeat(16_777_217));
  socket.send("[".repeat(100_000) + "]".repeat(100_000));
  socket.send('{"type":"pong"}');
  socket.send("{}");
  expect(await frame).toEqual({});
  expect([note.mock.calls.length, failure.mock.calls.length]).toEqual([20, 1]);
});
