import { createServer } from "node:net";
import { setImmediate as turn } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { open } from "./device-line.ts";
import { LineLost } from "./faults.ts";

test("a line that ends while a body leaves is told as lost, whatever was being done in that moment", async () => {
  const server = createServer((socket) => {
    let received = 0;
    socket.on("error", () => {});
    socket.on("data", (bytes) => {
      received += bytes.length;
      if (received > 300_000) socket.resetAndDestroy();
    });
  });
  await new Promise<void>((resolve) => void server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const { port } = server.address() as { port: number };
  const session = { origin: `http://127.0.0.1:${port}`, apiPrefix: "", token: "token" };
  const piece = Buffer.alloc(64 * 1024);
  const { signal } = new AbortController();
  const write = async (send: (bytes: Uint8Array) => Promise<void>) => {
    for (let sent = 0; ; sent++) {
      await send(piece);
      // The end is noticed between two pieces, or while one leaves.
      for (let waited = 0; waited < sent % 3; waited++) await turn();
    }
  };
  const body = { size: 2 ** 40, write };
  const ends = Array.from({ length: 50 }, () =>
    open(session, { method: "POST", path: "/", signal, body }).catch((error: unknown) => error),
  );
  for (const end of await Promise.all(ends)) expect(end).toBeInstanceOf(LineLost);
});
