import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { callbackOf } from "#main/home-login/feature.ts";
import { CallbackWindow } from "#main/windows/callback-window.ts";
import { parseHomeAssistantCallbackSearch } from "#shared/home-login.ts";
import { Scope } from "#shared/scope.ts";
import { startDesk } from "../shell/desk.ts";

test("the application catches the answer of a home's own page before anybody else sees it", async () => {
  const seen: string[] = [];
  const server = createServer(({ url = "" }, response) => {
    seen.push(url.split("?")[0] ?? "");
    const to = new URL(url, "http://home").searchParams.get("redirect_uri");
    const goOn = url.startsWith("/ask") ? `<script>location.href = "${to}?code=c&state=s"</script>` : "";
    response.writeHead(200, { "content-type": "text/html" }).end(`<!doctype html><title>Home</title>${goOn}`);
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  await using desk = await startDesk();
  const login = new CallbackWindow(desk.shell.sessions, 720);
  const owner = new Scope();
  const ask = (path: string) => {
    const address = `${site}${path}?redirect_uri=${encodeURIComponent(`${site}/back`)}`;
    return login.show(owner, address, callbackOf(address));
  };
  expect(await ask("/ask")).toBe("?code=c&state=s");
  expect(seen).not.toContain("/back");
  // Another attempt, or the end of the page that wanted it, ends the one before.
  const waiting = ask("/wait");
  const next = ask("/wait");
  expect(await waiting).toBeUndefined();
  owner.end();
  expect(await next).toBeUndefined();
  expect(() => callbackOf(`${site}/ask`)).toThrow("calls back");
});

test.each([
  ["?code=c&state=s", { code: "c", state: "s" }],
  ["?error=access_denied&state=s", { error: "access_denied", state: "s" }],
  ["?code=c&error=e&state=s", undefined],
  ["?code=c&state=s&state=s", undefined],
  ["?code=c&state=s&more=1", undefined],
  ["?code=c", undefined],
  [`?code=${"c".repeat(2049)}&state=s`, undefined],
  ["?code=c%0A&state=s", undefined],
])("the answer %.40s is read whole or not at all", (search, answer) => {
  expect(parseHomeAssistantCallbackSearch(search)).toEqual(answer);
});
