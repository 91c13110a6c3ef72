import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { RpcConnection } from "./rpc-connection.ts";

test("an answer is heard before the report that came right behind it", async () => {
  const server = createServer((socket) => {
    socket.on("data", (asked) => {
      const { id } = JSON.parse(String(asked)) as { id: number };
      socket.end(`{"id":${id},"result":"old"}\n{"method":"task.updated"}\n`);
    });
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => void server.close());
  const heard: unknown[] = [];
  const { port } = server.address() as AddressInfo;
  const onClosed = Promise.withResolvers<void>();
  const frames = { onCall: (method: string) => heard.push(method), onClosed: onClosed.resolve };
  const connection = await RpcConnection.open(port, 60_000, frames);
  const throughSomeHands = async () => (await connection.call("task.list", {}, 60_000)) as string;
  heard.push(await throughSomeHands());
  await onClosed.promise;
  expect(heard).toEqual(["old", "task.updated"]);
});
