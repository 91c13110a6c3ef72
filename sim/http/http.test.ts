import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import { connect } from "node:net";
import { afterEach, expect, test } from "vitest";
import { filledText, record } from "#shared/readers.ts";
import { ownPages } from "./own-pages.ts";
import { findRoute, noBody, routesOf } from "./routes.ts";
import { serve } from "./serve.ts";
import type { Listener, Reply } from "./serve.ts";

const route = routesOf<{ greeting: string }>();
const table = [
  route("GET", "/people/:name", noBody, ({ params }, { greeting }) => ({
    status: 200,
    json: `${greeting} ${params.name}`,
  })),
  route("POST", "/people", record({ name: filledText(20) }), ({ body }) => ({ status: 201, json: body })),
  route("POST", "/crash", noBody, () => {
    throw new Error("on purpose");
  }),
];

let listener: Listener | undefined;
afterEach(() => listener?.close());

async function start(): Promise<Listener> {
  listener = await serve({
    bodyCap: 100,
    answer: async (incoming): Promise<Reply> => {
      const found = findRoute(table, incoming);
      const reply = await found?.route.run(incoming, found.params, { greeting: "hello" });
      return reply === "malformed" ? { status: 400 } : (reply ?? { status: 404 });
    },
  });
  return listener;
}

test("a route gets its decoded path and its read body; everything else is refused and stops nothing", async () => {
  const { url, port } = await start();
  const post = (path: string, body: string) => fetch(url + path, { method: "POST", body });
  await new Promise((resolve) => {
    const socket = connect(port, "127.0.0.1", () => socket.write("no http at all\r\n\r\n"));
    socket.resume().on("close", resolve);
  });
  const statuses = [
    await post("/people", '{"name": "'),
    await post("/people", '{"name": 7}'),
    await post("/people", ""),
    await post("/people", "x".repeat(5_000_000)),
    await post("/crash", ""),
    await fetch(`${url}/people/%E0%A4%A`),
    await fetch(`${url}/people/`),
    await fetch(`${url}/people/a/b`),
    await post("/people", '{"name": "Ann", "more": 1}'),
  ].map(({ status }) => status);
  expect(statuses).toEqual([400, 400, 400, 413, 500, 404, 404, 404, 201]);
  expect(await (await fetch(`${url}/people/%C3%BC%2Fa?x=1`)).json()).toBe("hello ü/a");
});

test.each<[string, Record<string, string>, number, string?]>([
  ["no browser", {}, 200],
  ["the service's own page", { origin: "http://localhost:80", host: "localhost:80" }, 200, "http://localhost:80"],
  ["a page of the home", { origin: "http://127.0.0.1:7777" }, 200, "http://127.0.0.1:7777"],
  ["the application", { origin: "http://app.morvane.localhost" }, 200, "http://app.morvane.localhost"],
  ["an app in it", { origin: "http://notes--mvt1--app.localhost:81" }, 200, "http://notes--mvt1--app.localhost:81"],
  ["a page of another service of this computer", { origin: "http://127.0.0.1:7778" }, 403],
  ["a foreign page", { origin: "https://evil.example" }, 403],
  ["a page without an origin", { origin: "null" }, 403],
  ["a foreign page whose name leads here", { origin: "http://evil.example", host: "evil.example" }, 403],
  ["the same, only reading", { host: "127.0.0.1.evil.example" }, 403],
])("%s", async (_, headers, status, allowed) => {
  ownPages.add("http://127.0.0.1:7777");
  const { url } = await start();
  const [answer] = (await once(request(`${url}/people/ada`, { headers }).end(), "response")) as [IncomingMessage];
  answer.resume();
  expect([answer.statusCode, answer.headers["access-control-allow-origin"]]).toEqual([status, allowed]);
});
