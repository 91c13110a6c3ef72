import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { Readable } from "node:stream";
import { text as textOf } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { Rendezvous } from "#shared/rendezvous.ts";
import type { Caller, Log } from "../shell.ts";

/** Under this path lie answers for the page's end of the channels. */
export const ANSWERS_PATH = "/@shell/answers";
const COOKIE = "shell";
/** A player that got a whole film in one answer keeps one of the few connections while it is paused. */
const LONGEST_MEDIA_ANSWER = 4 * 1024 * 1024;
const PATIENCE = 10_000;

type Options = {
  origin: string;
  respond: (request: Request, from: Caller | undefined) => Promise<Response>;
  /** Whether the browser had lost the cookie and has just got it again. */
  renewCookie: () => Promise<boolean>;
  log: Log;
};

/**
 * Serves the pages' own origin on a port of this computer. The browser maps the origin to the port; every other
 * program, and every foreign page in the browser, lacks the cookie and is refused.
 */
export class PageServer {
  readonly port: number;
  readonly cookie: { name: string; value: string };
  /** Answers to pages, each fetched once. */
  readonly answers = new Rendezvous<string>();
  /** Who answers the questions for which a page stands still, by the key that its port sends. */
  readonly questions = new Rendezvous<(question: string) => Promise<string>>();
  /** Pages by the key that their port sends. */
  readonly callers = new Rendezvous<Caller>();
  /** An address for the browser itself whose answer begins and never ends. */
  readonly endless: string;
  readonly end: () => void;

  private constructor(port: number, secret: string, end: () => void) {
    this.port = port;
    this.endless = `http://127.0.0.1:${port}${endlessPath(secret)}`;
    this.cookie = { name: COOKIE, value: secret };
    this.end = end;
  }

  static async start({ origin, respond, renewCookie, log }: Options): Promise<PageServer> {
    const secret = randomBytes(32).toString("hex");
    const server = createServer((incoming, outgoing) => {
      if (incoming.url === endlessPath(secret)) {
        // Else the browser waits for more, to guess the kind of the file.
        outgoing.writeHead(200, { "content-type": "application/octet-stream", "x-content-type-options": "nosniff" });
        outgoing.write(" ");
        return;
      }
      if (!isOwnPage(incoming, secret)) {
        void refuse(incoming, outgoing);
        return;
      }
      answer(incoming, outgoing).catch((error: unknown) => {
        outgoing.destroy();
        if (!incoming.destroyed && !isHangUp(error)) log("error", "[shell] an answer to a page broke off", error);
      });
    });
    // Uploads and event streams last as long as they last; idle connections are the browser's to close.
    server.requestTimeout = 0;
    server.keepAliveTimeout = 0;
    await new Promise<void>((resolve, reject) => {
      server.once("error", reject);
      server.listen(0, "127.0.0.1", resolve);
    });
    const pageServer = new PageServer((server.address() as AddressInfo).port, secret, () => {
      server.close();
      server.closeAllConnections();
    });
    return pageServer;

    async function refuse(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
      // Foreign pages don't send the cookie in any case, and would ask again and again.
      if (isOfOwnSite(incoming) && (await renewCookie()))
        outgoing.writeHead(307, { location: `${origin}${incoming.url}` }).end();
      else outgoing.writeHead(403).end();
    }

    async function answer(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
      const gone = new AbortController();
      outgoing.once("close", () => gone.abort());
      const late = AbortSignal.any([gone.signal, AbortSignal.timeout(PATIENCE)]);
      const url = new URL(incoming.url ?? "/", origin);
      if (url.pathname.startsWith(`${ANSWERS_PATH}/`)) {
        const ticket = url.pathname.slice(ANSWERS_PATH.length + 1);
        const text =
          incoming.method === "POST"
            ? await answerNow(ticket, await textOf(incoming), late)
            : await pageServer.answers.take(ticket, gone.signal);
        pageServer.answers.forget(ticket);
        outgoing.writeHead(200, { "content-type": "application/json", "cache-control": "no-store" }).end(text);
        return;
      }
      const key = incoming.headers["x-shell-page"];
      const from = typeof key === "string" ? await pageServer.callers.take(key, late) : undefined;
      const response = await respond(requestOf(url, incoming, gone.signal), from);
      const headers = [...response.headers].flat();
      outgoing.writeHead(response.status, headers);
      if (!response.body) outgoing.end();
      else await pipeline(Readable.from(response.body), outgoing);
    }

    async function answerNow(page: string, question: string, until: AbortSignal): Promise<string> {
      const ask = await pageServer.questions.take(page, until);
      return ask ? ask(question) : JSON.stringify({ message: "the host doesn't know this page" });
    }
  }
}

const endlessPath = (secret: string): string => `/${createHash("sha256").update(secret).digest("hex")}`;

function isOfOwnSite({ headers }: IncomingMessage): boolean {
  const site = headers["sec-fetch-site"];
  return site === undefined || site === "same-origin" || site === "none";
}

function isOwnPage(incoming: IncomingMessage, secret: string): boolean {
  const sent = Buffer.from(/(?:^|; )shell=([^;]*)/.exec(incoming.headers.cookie ?? "")?.[1] ?? "");
  const own = Buffer.from(secret);
  return isOfOwnSite(incoming) && sent.length === own.length && timingSafeEqual(sent, own);
}

function requestOf(url: URL, incoming: IncomingMessage, signal: AbortSignal): Request {
  const headers = new Headers();
  for (const [name, value] of Object.entries(incoming.headers)) {
    if (name !== "cookie" && name !== "x-shell-page" && value !== undefined) headers.set(name, String(value));
  }
  const openRange = /^bytes=(\d+)-$/.exec(headers.get("range") ?? "");
  if (openRange && /^(audio|video)$/.test(headers.get("sec-fetch-dest") ?? "")) {
    headers.set("range", `bytes=${openRange[1]}-${Number(openRange[1]) + LONGEST_MEDIA_ANSWER - 1}`);
  }
  const method = incoming.method ?? "GET";
  const hasBody = method !== "GET" && method !== "HEAD";
  const body = hasBody
    ? { body: Readable.toWeb(incoming) as NonNullable<RequestInit["body"]>, duplex: "half" as const }
    : {};
  return new Request(url, { method, headers, signal, ...body });
}

const isHangUp = (error: unknown): boolean =>
  error instanceof Error &&
  "code" in error &&
  (error.code === "ERR_STREAM_PREMATURE_CLOSE" || error.code === "ECONNRESET");
