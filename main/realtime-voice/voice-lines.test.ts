import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { WebSocketServer } from "ws";
import { hostForTest } from "#test/support/host.ts";
import { homeForTest } from "#test/support/simulated-home.ts";
import { until } from "#test/support/until.ts";

const TOKEN = "the-token-of-the-user";

/** A server that isn't the cloud, and all that it was told. */
async function stranger() {
  const told: string[] = [];
  const server = createServer();
  const sockets = new WebSocketServer({ server });
  server.on("upgrade", ({ url, headers }) => told.push(`${url} ${JSON.stringify(headers)}`));
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    sockets.close();
    server.close();
    server.closeAllConnections();
  });
  return { told, host: `127.0.0.1:${(server.address() as AddressInfo).port}` };
}

async function voicedPage(settings: Record<string, string>) {
  const { open, logged } = hostForTest({ settings });
  const { realtimeVoice } = await open();
  const events: string[] = [];
  realtimeVoice?.onEvent?.(({ id, type, data = "" }) => events.push(`${id} ${type} ${data.slice(0, 30)}`.trim()));
  const call = (id: string, url: string, token = TOKEN) => realtimeVoice!.open!({ id, url, token, taskId: "a talk" });
  return { voice: realtimeVoice!, events, logged, call };
}

test("a token goes only to the cloud of the settings, whatever a page names or that cloud answers", async () => {
  const { told, host } = await stranger();
  const cloud = createServer();
  cloud.on("upgrade", (_, socket) => {
    socket.end(`HTTP/1.1 302 Found\r\nlocation: ws://${host}/ai/v1/realtime\r\nconnection: close\r\n\r\n`);
  });
  await new Promise<void>((resolve) => cloud.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void cloud.close());
  const own = `127.0.0.1:${(cloud.address() as AddressInfo).port}`;
  const { call, events, logged } = await voicedPage({ MORVANE_CLOUD_GATEWAY_GLOBAL: `http://${own}` });
  for (const url of [
    `ws://${host}/ai/v1/realtime`,
    `ws://${own}@${host}/ai/v1/realtime`,
    `ws://user:word@${own}/ai/v1/realtime`,
    `ws://${own}/ai/v1/realtime/../other`,
    `http://${own}/ai/v1/realtime`,
    "nonsense",
  ])
    await expect(call("one", url)).rejects.toThrow("isn't the voice");
  await call("two", `ws://${own}/ai/v1/realtime?model=x`);
  await until(() => events.includes("two close"));
  expect(events).toEqual(["two error", "two close"]);
  expect(told).toEqual([]);
  expect(logged.join()).not.toContain(TOKEN);
});

test("a page has two lines at most, endless messages end theirs, and none outlives the page", async () => {
  const home = await homeForTest();
  const { url, voice: cloud, signIn } = home.clouds.Global;
  const { voice, call, events } = await voicedPage(home.settings);
  const address = `${url.replace("http", "ws")}/ai/v1/realtime`;
  const token = signIn("demo@example.com").access_token;
  const tries = Array.from({ length: 50 }, (_, at) => call(`line-${at}`, address, token).catch(() => "refused"));
  expect((await Promise.all(tries)).filter((answer) => answer !== "refused")).toHaveLength(2);
  await until(() => cloud.open === 2);
  cloud.trouble.flood = 10_000_000;
  await voice.send!("line-0", JSON.stringify({ type: "session.create", session: {} }));
  await until(() => events.includes("line-0 close"));
  expect(events.filter((event) => event.startsWith("line-0 message"))).toEqual([]);
  await voice.close!("line-1");
  await until(() => cloud.open === 0);
});
