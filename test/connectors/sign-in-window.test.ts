import { once } from "node:events";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import type { ConnectorWebSessionPolicy } from "#main/connectors/web-sign-in/adapter.ts";
import { openSignInWindow } from "#main/connectors/web-sign-in/sign-in-window.ts";
import { allowedWeReadURL, stripWeReadCookiesOutsideCanonicalOrigin } from "#main/connectors/web-sign-in/weread.ts";
import { startDesk } from "../shell/desk.ts";

const cookies = ["wr_vid=1; HttpOnly", "wr_skey=s3cr3t", "other=ok"];

/** Every way in which a page can ask somebody for something. */
const page = (below: string) => `<!doctype html><title>Read</title><script>
const below = "${below}";
new Image().src = below + "/picture";
document.head.append(Object.assign(document.createElement("script"), { src: below + "/script" }));
document.documentElement.append(Object.assign(document.createElement("iframe"), { src: below + "/frame" }));
new Image().src = "/away?to=" + below + "/redirected";
fetch(below + "/fetched", { mode: "no-cors", credentials: "include" });
navigator.sendBeacon(below + "/beacon", "x");
try { new WebSocket(below.replace("http", "ws") + "/socket"); } catch {}
new WebSocket("/own-socket");
new EventSource(below + "/events", { withCredentials: true });
new Worker("/worker.js?dedicated");
globalThis.SharedWorker && new SharedWorker("/worker.js?shared");
navigator.serviceWorker?.register("/worker.js?service");
open(below + "/window");
fetch("/own");
</script>`;

test("the cookies of a sign-in reach no other host, whatever asks there, while others do", async () => {
  const seen: [place: string, cookie: string][] = [];
  const note = ({ headers, url }: IncomingMessage) =>
    void seen.push([
      `${headers.host?.startsWith("sub.") ? "sub" : "site"} ${url?.split("?to=")[0]}`,
      headers.cookie ?? "",
    ]);
  const server = createServer((request, response) => {
    note(request);
    const { url = "" } = request;
    const to = url.split("?to=")[1];
    if (to) response.writeHead(302, { location: to }).end();
    else if (url === "/") {
      const own = cookies.map((cookie) => `${cookie}; Domain=read.localhost; Path=/`);
      response.writeHead(200, { "content-type": "text/html", "set-cookie": own }).end(page(below));
    } else if (url.startsWith("/worker.js")) {
      const kind = url.split("?")[1];
      response.writeHead(200, { "content-type": "text/javascript" });
      response.end(
        `new WebSocket("${below.replace("http", "ws")}/socket-of-${kind}");fetch("${below}/${kind}", { mode: "no-cors", credentials: "include" })`,
      );
    } else response.writeHead(200, { "content-type": "text/plain" }).end("ok");
  });
  server.on("upgrade", (request, socket) => {
    note(request);
    socket.destroy();
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  const { port } = server.address() as AddressInfo;
  const site = `http://read.localhost:${port}`;
  const below = `http://sub.read.localhost:${port}`;
  const asReal = (address: string) =>
    address.replace(site, "https://weread.qq.com").replace(below, "https://sub.weread.qq.com");
  const policy: ConnectorWebSessionPolicy = {
    service: "weRead",
    title: "Read",
    loginURL: `${site}/`,
    isURLAllowed: (address, kind) => allowedWeReadURL(asReal(address), kind === "navigation"),
    requestHeaders: (address, headers) => stripWeReadCookiesOutsideCanonicalOrigin(asReal(address), headers),
  };
  await using desk = await startDesk();
  await openSignInWindow(desk.shell.sessions, policy);
  const allowed = ["picture", "script", "fetched", "redirected", "beacon", "events", "dedicated"].map(
    (one) => `sub /${one}`,
  );
  await expect.poll(() => allowed.filter((place) => !seen.some(([at]) => at === place))).toEqual([]);
  // What the page can do without: sockets to others, workers that it shares, frames and windows of others.
  expect(seen.map(([place]) => place).filter((place) => place.startsWith("sub ") && !allowed.includes(place))).toEqual(
    [],
  );
  expect(new Set(seen.filter(([place]) => place.startsWith("sub ")).map(([, cookie]) => cookie))).toEqual(
    new Set(["other=ok"]),
  );
  await expect.poll(() => seen).toContainEqual(["site /own", "wr_vid=1; wr_skey=s3cr3t; other=ok"]);
});
