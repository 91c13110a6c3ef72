import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import type { ConnectorWebSessionCapturedPayload } from "#main/connectors/web-sign-in/captured-payload.ts";
import { nasAdapter } from "#main/connectors/web-sign-in/nas.ts";
import { openSignInWindow } from "#main/connectors/web-sign-in/sign-in-window.ts";
import { startDesk } from "../shell/desk.ts";

const script = (other: string) => `
const call = (address, token) => fetch(address, { headers: { authorization: "bearer " + token } }).catch(() => {});
await fetch("/cached");
await call("/cached", "from-the-cache");
await call("/refused", "refused");
await call("${other}/ok", "of-another-origin");
await new Promise((done) => (new Worker("/worker.js").onmessage = done));
await fetch("/ok", { headers: { authorization: "Basic abc" } });
await call("/ok", "two words");
await call("/ok?good", "g00d");
await call("/ok?later", "later");
document.title = "done";`;

test("only a page's own call counts that succeeds at the very device", async () => {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    const { url = "", headers } = request;
    asked.push(`${url} ${headers.authorization ?? ""}`);
    const page = `<script type="module">${script(`http://localhost:${port}`)}</script>`;
    const worker = `fetch("/ok", { headers: { authorization: "Bearer of-a-worker" } }).then(() => postMessage(1))`;
    const answers: Record<string, [type: string, body: string]> = {
      "/": ["text/html", page],
      "/worker.js": ["text/javascript", worker],
    };
    const [type, body] = answers[url] ?? ["text/plain", "ok"];
    const cache = url === "/cached" ? { "cache-control": "max-age=1000" } : {};
    response.writeHead(url === "/refused" ? 403 : 200, { "content-type": type, ...cache }).end(body);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  const { port } = server.address() as AddressInfo;
  const address = `http://127.0.0.1:${port}/`;
  await using desk = await startDesk();
  const policy = nasAdapter.createPolicy({ serverLoginURL: address })!;
  const { page } = await openSignInWindow(desk.shell.sessions, policy);
  const submitted: ConnectorWebSessionCapturedPayload[] = [];
  const failed: string[] = [];
  nasAdapter.installCapture({
    loginURL: address,
    page,
    submit: async (payload) => void submitted.push(payload),
    fail: (code) => failed.push(code),
  });
  await page.command("Page.navigate", { url: address });
  const title = () => page.command("Runtime.evaluate", { expression: "document.title" });
  await expect.poll(title).toMatchObject({ result: { value: "done" } });
  // The browser had it already, and nobody else was asked.
  expect(asked.filter((line) => line.startsWith("/cached"))).toEqual(["/cached "]);
  expect(asked.join()).not.toContain("of-another-origin");
  expect(asked).toContain("/ok Bearer of-a-worker");
  const good = `${address}ok?good`;
  await expect
    .poll(() => submitted)
    .toEqual([
      {
        authorization: "Bearer g00d",
        url: good,
        credential_source_url: good,
        verified_api_url: good,
        verified_api_method: "GET",
        verified_api_status: 200,
      },
    ]);
  expect(failed).toEqual([]);
});
