import { Agent, request as ask } from "node:http";
import type {
  ClientRequest,
  IncomingHttpHeaders,
  IncomingMessage,
  OutgoingHttpHeaders,
  ServerResponse,
} from "node:http";
import type { Duplex, Readable, Writable } from "node:stream";
import type { Log } from "#platform/shell.ts";

const UPSTREAM_RESPONSE_TIMEOUT_MS = 30_000;

const HOP_BY_HOP = new Set([
  "connection",
  "keep-alive",
  "proxy-authenticate",
  "proxy-authorization",
  "proxy-connection",
  "te",
  "trailer",
  "transfer-encoding",
  "upgrade",
]);
const COOKIES = new Set(["cookie", "cookie2", "set-cookie", "set-cookie2"]);

/** What a request becomes on its way to the device. */
export type Forwarded = {
  url: URL;
  /** In place of those that came, or beside them. */
  headers?: OutgoingHttpHeaders;
  /** For the address of a redirect. */
  relocated: (location: string) => string;
  /** Answers when the device hasn't, and nothing has been sent so far. */
  failed: (response: ServerResponse) => void;
};

const hasNoBody = ({ method = "", headers }: IncomingMessage): boolean =>
  ["GET", "HEAD"].includes(method) && !headers["content-length"] && !headers["transfer-encoding"];

type Exchange = { cut: () => void; heardAt: number };

function without(headers: IncomingHttpHeaders, ...dropped: ReadonlySet<string>[]): OutgoingHttpHeaders {
  const kept: OutgoingHttpHeaders = {};
  for (const name in headers) if (!dropped.some((names) => names.has(name))) kept[name] = headers[name];
  return kept;
}

const ADDRESS = new Set(["host"]);

/** The device gets another host than the page has named; what is the page's own origin stays its own there. */
const originFor = ({ origin, host }: IncomingHttpHeaders, url: URL): OutgoingHttpHeaders =>
  origin !== undefined && origin === `http://${host}` ? { origin: url.origin } : {};

/** Spares the many steps in which Node takes an address apart. */
const addressOf = ({ hostname, port, pathname, search }: URL) => ({
  host: hostname.replace(/^\[|\]$/g, ""),
  port: port || 80,
  path: pathname + search,
});

/** Carries requests and sockets of apps to their device and back, as they come and without holding them. */
export class Forwarder {
  readonly #agent = new Agent({ keepAlive: true });
  readonly #open = new Set<Exchange>();
  readonly #timeoutMs: number;
  readonly #log: Log;

  constructor(log: Log, timeoutMs = UPSTREAM_RESPONSE_TIMEOUT_MS) {
    this.#log = log;
    this.#timeoutMs = timeoutMs;
  }

  /** Ends everything that is open. */
  cutAll(): void {
    for (const exchange of this.#open) exchange.cut();
  }

  /** Ends what the device is silent on from now on: the way that it took may be gone without a word. */
  cutSilent(patienceMs: number): void {
    const since = performance.now();
    setTimeout(() => {
      for (const exchange of this.#open) if (exchange.heardAt < since) exchange.cut();
    }, patienceMs).unref();
  }

  request(incoming: IncomingMessage, outgoing: ServerResponse, forwarded: Forwarded): void {
    const { url, headers, relocated, failed } = forwarded;
    const canRepeat = hasNoBody(incoming);
    const upstream = ask({
      ...addressOf(url),
      // The device may close a connection in the moment in which it is used again, and a body can't be sent twice.
      agent: canRepeat && this.#agent,
      method: incoming.method,
      headers: {
        ...without(incoming.headers, HOP_BY_HOP, COOKIES, ADDRESS),
        ...originFor(incoming.headers, url),
        ...headers,
      },
    });
    const exchange = this.#begin(upstream, () => {
      upstream.destroy();
      outgoing.destroy();
    });
    const late = setTimeout(() => upstream.destroy(new Error("no answer in time")), this.#timeoutMs);
    upstream.on("close", () => clearTimeout(late));
    upstream.on("response", (answer) => {
      clearTimeout(late);
      exchange.heardAt = performance.now();
      const back = without(answer.headers, HOP_BY_HOP, COOKIES);
      if (typeof back["location"] === "string") back["location"] = relocated(back["location"]);
      outgoing.writeHead(answer.statusCode ?? 502, back);
      // An event stream's first words come later, and its page waits to hear that it is open.
      if (answer.headers["content-length"] === undefined) outgoing.flushHeaders();
      this.#carry(answer, outgoing, exchange);
      answer.on("error", () => outgoing.destroy());
    });
    upstream.on("error", (error) => {
      if (outgoing.destroyed) return;
      if (canRepeat && upstream.reusedSocket && !outgoing.headersSent) {
        this.request(incoming, outgoing, forwarded);
        return;
      }
      this.#log("warning", "[app-gateway] upstream request failed", error);
      if (outgoing.headersSent) outgoing.destroy();
      else failed(outgoing);
    });
    outgoing.on("close", () => upstream.destroy());
    if (canRepeat) upstream.end();
    else incoming.pipe(upstream);
  }

  upgrade(
    incoming: IncomingMessage,
    socket: Duplex,
    head: Buffer,
    { url, headers }: Pick<Forwarded, "url" | "headers">,
  ) {
    if (head.length) socket.unshift(head);
    const upstream = ask({
      ...addressOf(url),
      agent: false,
      method: incoming.method,
      headers: { ...without(incoming.headers, COOKIES, ADDRESS), ...originFor(incoming.headers, url), ...headers },
    });
    this.#begin(upstream, () => {
      upstream.destroy();
      socket.destroy();
    });
    const late = setTimeout(() => {
      upstream.destroy();
      socket.destroy();
    }, this.#timeoutMs);
    socket.on("error", () => socket.destroy());
    socket.on("close", () => upstream.destroy());
    upstream.on("error", () => {
      clearTimeout(late);
      socket.destroy();
    });
    upstream.on("response", (answer) => {
      // Not an upgrade: the page hears of it at once, not when the time is up.
      clearTimeout(late);
      answer.resume();
      socket.destroy();
    });
    upstream.on("upgrade", (answer, device, first) => {
      clearTimeout(late);
      if (first.length) device.unshift(first);
      const exchange = this.#begin(socket, () => {
        device.destroy();
        socket.destroy();
      });
      const lines = [`HTTP/1.1 ${answer.statusCode} ${answer.statusMessage}`];
      for (const [name, value] of Object.entries(without(answer.headers, COOKIES)))
        for (const one of [value].flat()) lines.push(`${name}: ${one}`);
      socket.write(`${lines.join("\r\n")}\r\n\r\n`);
      device.on("error", () => socket.destroy());
      device.on("close", () => socket.destroy());
      socket.on("close", () => device.destroy());
      this.#carry(device, socket, exchange);
      socket.pipe(device);
    });
    upstream.end();
  }

  end(): void {
    this.cutAll();
    this.#agent.destroy();
  }

  #carry(from: Readable, to: Writable, exchange: Exchange): void {
    from.on("data", () => (exchange.heardAt = performance.now()));
    from.pipe(to);
  }

  /** Is forgotten with its source. */
  #begin(source: ClientRequest | Duplex, cut: () => void): Exchange {
    const exchange: Exchange = { cut, heardAt: performance.now() };
    this.#open.add(exchange);
    const over = () => void this.#open.delete(exchange);
    source.on("close", over);
    source.on("error", over);
    return exchange;
  }
}
