import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline, Readable } from "node:stream";
import { text as readText } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ShellWindow } from "#platform/shell.ts";
import { NetFetch } from "./net-fetch.ts";

let base = "";
let waiting: (request: IncomingMessage) => void = () => {};
const routes: Record<string, (request: IncomingMessage, response: ServerResponse) => void> = {
  "/echo": (request, response) => {
    const mark = String(request.headers["x-a"] ?? "");
    void readText(request).then((body) => response.end(`${request.method} ${mark} ${body}`));
  },
  "/eleven": (_, response) => response.setHeader("content-length", 11).end("01234567890"),
  "/eleven-undeclared": (_, response) => {
    response.write("012345");
    response.end("67890");
  },
  "/endless": (_, response) => {
    const endless = new Readable({ read: () => endless.push("x".repeat(65_536)) });
    pipeline(endless, response, () => {});
  },
  "/away": (_, response) => response.writeHead(302, { location: "/echo" }).end(),
  "/never": (request) => waiting(request),
};
const server = createServer((request, response) => routes[request.url ?? ""]?.(request, response));

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => void (server.closeAllConnections(), server.close()));

const main = { window: { role: "main" } as ShellWindow };
const other = { window: { role: "main" } as ShellWindow };
const detached = { window: { role: "detached-chat" } as ShellWindow };
const bytes = (text: string) => Buffer.from(text).toString("base64");

test.each([
  ["text", { method: "POST", headers: { "x-a": "1" }, body: "hi" }, "/echo", { ok: true, body: "POST 1 hi" }],
  ["bytes", { method: "PUT", bodyBase64: bytes("hi") }, "/echo", { body: "PUT  hi" }],
  ["text beyond maxBytes is whole", { maxBytes: 3 }, "/eleven", { body: "01234567890" }],
  ["exactly the cap", { responseType: "base64", maxBytes: 11 }, "/eleven", { bodyBase64: bytes("01234567890") }],
  ["declared too long", { responseType: "base64", maxBytes: 10 }, "/eleven", { ok: false, status: 413 }],
  ["too long", { responseType: "base64", maxBytes: 10 }, "/eleven-undeclared", { ok: false, status: 413 }],
  ["endless", { responseType: "base64", maxBytes: 10 }, "/endless", { ok: false, status: 413 }],
  [
    "cut",
    { responseType: "base64", maxBytes: 10, truncate: true },
    "/eleven",
    { ok: true, bodyBase64: bytes("0123456789"), truncated: true },
  ],
  ["a redirect is followed", {}, "/away", { status: 200, body: "GET  " }],
  ["no limit that anybody would reach", { timeoutMs: 2 ** 31 }, "/echo", { status: 200 }],
] as const)("a page's request: %s", async (_, request, path, expected) => {
  expect(await new NetFetch(() => false).netFetch({ url: base + path, ...request }, main)).toMatchObject(expected);
});

test("a request ends by its own window's abort or by its time limit", async () => {
  const { netFetch, abortNetFetch } = new NetFetch(() => false);
  const arrived = new Promise((resolve) => (waiting = resolve));
  const request = netFetch({ url: `${base}/never`, requestId: "one" }, main);
  await arrived;
  abortNetFetch("one", other);
  abortNetFetch("two", main);
  const now = Promise.resolve("still running");
  expect(await Promise.race([request.catch(() => "aborted"), now])).toBe("still running");
  abortNetFetch("one", main);
  await expect(request).rejects.toThrow("aborted");
  await expect(netFetch({ url: `${base}/never`, timeoutMs: 20 }, main)).rejects.toThrow(
    "net:fetch timed out after 20ms",
  );
});

test("a network failure says what happened", async () => {
  await expect(new NetFetch(() => false).netFetch({ url: "http://127.0.0.1:1/" }, main)).rejects.toThrow(
    /port|refused/i,
  );
});

test("a detached chat reaches only its own targets and sees redirects as they are", async () => {
  const { netFetch } = new NetFetch((_, address) => address === `${base}/away`);
  await expect(netFetch({ url: `${base}/echo` }, detached)).rejects.toThrow("target is not allowed");
  expect(await netFetch({ url: `${base}/away` }, detached)).toMatchObject({
    status: 302,
    headers: { location: "/echo" },
  });
});
