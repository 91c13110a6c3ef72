import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import type { Log } from "#platform/shell.ts";
import { FRAME_HOSTS, frameOrigin, parseFrameHost, resolveFrameUrl } from "./addresses.ts";
import type { Access, AppClientAccess } from "./client-access.ts";
import { sendErrorPage } from "./error-page.ts";
import { type Forwarded, Forwarder } from "./forward.ts";
import type { AppGatewayTarget } from "./gateway.ts";
import { type AppQuestions, ASK } from "./questions.ts";

const COOKIE = "app";
const HELD = new RegExp(`(?:^|; )${COOKIE}=([^;]*)`);
const OPEN = "/@open?";
/** A way that has gone is silent; one that stands may be for a while. */
const PATIENCE_WITH_OLD_WAY = 5000;

/** Tells our page, which shows what can be done. */
const UNREACHABLE = `<script>parent.postMessage({ type: "morvane:unreachable" }, "*")</script>`;

type Rules = {
  access: AppClientAccess;
  questions: AppQuestions;
  target: () => AppGatewayTarget | undefined;
};

/**
 * Through here the frames of apps reach their device. It stands before the browser does, which has to know its port; until
 * the host has given it its rules it lets nobody in.
 */
export class AppDoor {
  /** For the shell: which names lead here. */
  readonly hosts: Readonly<Record<string, string>>;
  readonly #server: Server;
  readonly #forwarder: Forwarder;
  #rules: Rules | undefined;

  private constructor(server: Server, log: Log) {
    this.#server = server;
    this.#forwarder = new Forwarder(log);
    this.hosts = { [FRAME_HOSTS]: `127.0.0.1:${(server.address() as AddressInfo).port}` };
    server.on("request", (request, response) => this.#request(request, response));
    server.on("upgrade", (request, socket, head) => this.#upgrade(request, socket, head));
  }

  static async open(log: Log): Promise<AppDoor> {
    const server = createServer();
    server.requestTimeout = 0;
    // Idle connections are the browser's to close.
    server.keepAliveTimeout = 0;
    await new Promise<void>((resolve, reject) => server.once("error", reject).listen(0, "127.0.0.1", resolve));
    return new AppDoor(server, log);
  }

  follow(rules: Rules): void {
    this.#rules = rules;
  }

  /** Another device answers from now on, or the same one at another address. */
  targetChanged(isSameDevice: boolean): void {
    if (isSameDevice) this.#forwarder.cutSilent(PATIENCE_WITH_OLD_WAY);
    else this.#forwarder.cutAll();
  }

  end(): void {
    this.#forwarder.end();
    this.#server.close();
    this.#server.closeAllConnections();
  }

  #request(request: IncomingMessage, response: ServerResponse): void {
    const origin = originOf(request);
    const { url = "/" } = request;
    if (url.startsWith(OPEN)) this.#enter(origin, new URLSearchParams(url.slice(OPEN.length)).get("grant"), response);
    else if (!this.#isOwn(origin, request)) refuse(request, response);
    else if (url === ASK) void this.#rules?.questions.ask(origin, request, response);
    else {
      const way = this.#wayOf(origin, request);
      if (way === "away") sendErrorPage(response, 503, UNREACHABLE);
      else if (way === "outside") sendErrorPage(response, 403);
      else this.#forwarder.request(request, response, way);
    }
  }

  #enter(origin: string, grant: string | null, response: ServerResponse): void {
    const entered = this.#rules?.access.enter(origin, grant);
    if (!entered) {
      sendErrorPage(response, 403);
      return;
    }
    response.writeHead(200, {
      "content-type": "text/html; charset=utf-8",
      "cache-control": "no-store",
      "referrer-policy": "no-referrer",
      // Without the last word a frame doesn't send it.
      "set-cookie": `${COOKIE}=${entered.access.key}; Path=/; HttpOnly; Secure; SameSite=None; Partitioned`,
    });
    // After a redirect all that follows would still count as asked for by another site.
    response.end(`<script>location.replace(${JSON.stringify(entered.path)} + location.hash)</script>`);
  }

  #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const origin = originOf(request);
    const way = this.#isOwn(origin, request) ? this.#wayOf(origin, request) : "outside";
    if (typeof way === "string") socket.destroy();
    else this.#forwarder.upgrade(request, socket, head, way);
  }

  /** Only the app itself has its cookie, and only what it asks for by itself counts. */
  #isOwn(origin: string, { headers }: IncomingMessage): boolean {
    const access = this.#rules?.access.accessOf(origin);
    const key = HELD.exec(headers.cookie ?? "")?.[1];
    const site = headers["sec-fetch-site"];
    const isFromApp = site === undefined ? headers.origin === origin : site === "same-origin";
    return access !== undefined && key === access.key && isFromApp;
  }

  #wayOf(origin: string, { url = "/", headers }: IncomingMessage): Forwarded | "away" | "outside" {
    const access = this.#rules?.access.accessOf(origin);
    const target = this.#rules?.target();
    if (!access || !target || access.deviceSn !== target.deviceSn) return "away";
    const { appName } = access.host;
    const upstream = resolveFrameUrl(target.origin, appName, url);
    if (!upstream) return "outside";
    return {
      url: upstream,
      // To its own program the app comes from the device's address.
      headers: {
        ...cookieOf(access),
        ...(headers.referer !== undefined && { referer: headers.referer.replace(origin, target.origin) }),
      },
      relocated: (location) => relocated(location, target.origin),
      failed: (response) => sendErrorPage(response, 502, UNREACHABLE),
    };
  }
}

/** Whoever asks blindly shall not even learn that somebody is here. */
function refuse({ headers, socket }: IncomingMessage, response: ServerResponse): void {
  if (headers["sec-fetch-mode"] === "navigate") sendErrorPage(response, 403);
  else socket.destroy();
}

const originOf = ({ headers }: IncomingMessage): string => {
  const host = parseFrameHost(headers.host);
  return host ? frameOrigin(host) : "";
};

const cookieOf = ({ cookie, ends }: Access) => (cookie !== undefined && ends > Date.now() ? { cookie } : {});

/** The device names its own address, which the frame must not reach. What isn't the app's is refused at the next request. */
function relocated(location: string, targetOrigin: string): string {
  const url = URL.parse(location, targetOrigin);
  return url?.origin === targetOrigin ? url.pathname + url.search + url.hash : location;
}
