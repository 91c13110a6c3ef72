import { afterEach, beforeEach, expect, test } from "vitest";
import { plainLooks, WindowModel } from "../common/window-model.ts";
import { PageChannel, type Surroundings } from "./page-channel.ts";
import { PageServer } from "./page-server.ts";

const origin = "http://app.test";
const binding = "carry";
let server: PageServer;
let isCookieRenewed: boolean;
beforeEach(async () => {
  isCookieRenewed = false;
  server = await PageServer.start({
    origin,
    respond: async () => new Response(),
    renewCookie: async () => isCookieRenewed,
    log: () => {},
  });
});
afterEach(() => server.end());

test.each(["", "shell=", `shell=${"a".repeat(64)}`, `shell=${"é".repeat(64)}`])(
  "another program on this computer is refused with the cookie %j",
  async (cookie) => {
    const answer = await fetch(`http://127.0.0.1:${server.port}/`, { headers: { cookie } });
    expect(answer.status).toBe(403);
  },
);

test("only who may have the cookie is asked to come again when the browser had lost it", async () => {
  isCookieRenewed = true;
  const ask = async (headers: Record<string, string>) => {
    const answer = await fetch(`http://127.0.0.1:${server.port}/a?b`, { headers, redirect: "manual" });
    return [answer.status, answer.headers.get("location")];
  };
  expect(await ask({ "sec-fetch-site": "same-origin" })).toEqual([307, `${origin}/a?b`]);
  expect(await ask({ "sec-fetch-site": "cross-site" })).toEqual([403, null]);
});

test("only the main frame's own world on the application's origin is heard, and only while it stands", () => {
  const heard: unknown[] = [];
  const around: Surroundings = {
    origin,
    binding,
    server,
    log: () => {},
    answer: (channel) => void heard.push(channel),
    refuses: () => {},
    appears: () => {},
  };
  const window = new WindowModel({
    id: 1,
    role: "main",
    bounds: { x: 0, y: 0, width: 800, height: 600 },
    visible: true,
    looks: plainLooks,
    origin,
    displays: () => [],
    log: () => {},
  });
  const channel = new PageChannel(window, around, "main frame", () => new Promise(() => {}));
  const world = (id: number, from: string, frameId: string, isDefault = true) =>
    channel.happened("Runtime.executionContextCreated", {
      context: { id, origin: from, auxData: { isDefault, frameId } },
    });
  const greet = (executionContextId: number) =>
    channel.happened("Runtime.consoleAPICalled", {
      executionContextId,
      args: [{ value: binding }, { value: `key ${executionContextId}` }, { objectId: "receiver" }],
    });
  const tell = (executionContextId: number, name: string) =>
    channel.happened("Runtime.bindingCalled", {
      executionContextId,
      payload: JSON.stringify({ kind: "tell", channel: name }),
    });

  world(1, origin, "main frame");
  world(2, origin, "embedded frame");
  world(3, origin, "main frame", false);
  tell(1, "before its greeting");
  for (const id of [1, 2, 3]) greet(id);
  tell(1, "page");
  tell(2, "embedded frame");
  tell(3, "extension in the page");
  world(4, "https://example.com", "main frame");
  greet(4);
  tell(1, "page that was left");
  tell(4, "other origin");
  world(5, origin, "main frame");
  greet(5);
  tell(5, "next page");
  expect(heard).toEqual(["page", "next page"]);
});
