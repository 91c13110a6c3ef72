import { createServer } from "node:http";
import type { IncomingHttpHeaders, IncomingMessage, Server, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { type ReceivedForm, receiveForm } from "./form-file.ts";
import { isOwnPage } from "./own-pages.ts";

export type Incoming = {
  method: string;
  /** Still percent-encoded, without the query. */
  path: string;
  /** The query as it came, without "?". */
  search: string;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  body: Buffer;
  /** In place of a body, where the service takes forms. */
  form?: ReceivedForm;
  /** In place of a body that is read while it comes. */
  flowing?: AsyncIterable<Buffer>;
  /** Ends when the client is gone. */
  gone: AbortSignal;
};

/** What goes back: at most one of `json`, `bytes` and `stream`. */
export type Reply = {
  status: number;
  headers?: Record<string, string | string[]>;
  json?: unknown;
  bytes?: Uint8Array | string;
  /** Writes the body by itself and ends the response. */
  stream?: (response: ServerResponse) => void;
};

export type Listener = { host: string; port: number; url: string; server: Server; close: () => Promise<void> };

export type Service = {
  host?: string;
  port?: number;
  /** Response headers that pages may read beside the simple ones. */
  exposedHeaders?: string;
  /** Longer bodies are answered 413 and never reach `answer`. */
  bodyCap?: number;
  /** Forms of any length are kept on the disk while they are answered. */
  takesForms?: true;
  /** Which requests are answered before their body is there. */
  isFlowing?: (request: Pick<IncomingMessage, "method" | "url" | "headers">) => boolean;
  /** "cut" closes the connection without an answer. */
  answer: (incoming: Incoming) => Promise<Reply | "cut">;
};

/** An HTTP server on loopback that no request can stop. Pages of others are refused. */
export async function serve(service: Service): Promise<Listener> {
  const server = createServer((request, response) => void respond(service, request, response));
  server.on("clientError", (_error, socket) => {
    if (socket.writable) socket.end("HTTP/1.1 400 Bad Request\r\nconnection: close\r\n\r\n");
    else socket.destroy();
  });
  const host = service.host ?? "127.0.0.1";
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(service.port ?? 0, host, resolve);
  });
  const { port } = server.address() as AddressInfo;
  return {
    host,
    port,
    url: `http://${host}:${port}`,
    server,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

async function respond(service: Service, request: IncomingMessage, response: ServerResponse): Promise<void> {
  if (!isOwnPage(request)) {
    response.writeHead(403, { connection: "close" }).end();
    return;
  }
  const { origin } = request.headers;
  if (origin) response.setHeader("access-control-allow-origin", origin).setHeader("vary", "origin");
  if (service.exposedHeaders) response.setHeader("access-control-expose-headers", service.exposedHeaders);
  // Both ends of a connection may fail at any time; that ends this exchange and nothing else.
  request.on("error", () => response.destroy());
  response.on("error", () => {});
  // A page's browser asks so before the request itself; other clients want to know what can be done.
  if (request.method === "OPTIONS" && request.headers["access-control-request-method"]) {
    preflight(request, response);
    return;
  }

  const gone = new AbortController();
  response.once("close", () => gone.abort());
  const isForm = service.takesForms && request.headers["content-type"]?.startsWith("multipart/form-data");
  const form = isForm ? await receiveForm(request).catch(() => undefined) : undefined;
  const isFlowing = !isForm && service.isFlowing?.(request);
  const body = isForm || isFlowing ? Buffer.alloc(0) : await readBody(request, service.bodyCap ?? 64 * 1024 * 1024);
  if (body === "aborted") return;
  let reply: Reply | "cut";
  try {
    reply =
      body === "too long"
        ? { status: 413, headers: { connection: "close" }, json: { code: "too_large", message: "body too long" } }
        : await service.answer({
            ...addressOf(request),
            headers: request.headers,
            body,
            gone: gone.signal,
            ...(form && { form }),
            ...(isFlowing && { flowing: request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer> }),
          });
  } catch (error) {
    process.stderr.write(`simulated home: ${request.method} ${request.url?.split("?")[0]} failed: ${String(error)}\n`);
    reply = { status: 500, json: { code: "internal", message: "the simulated home failed here" } };
  }
  await form?.forget();
  if (reply === "cut") request.socket.destroy();
  else send(reply, response);
}

function preflight(request: IncomingMessage, response: ServerResponse): void {
  response.writeHead(204, {
    "access-control-allow-methods": "*",
    "access-control-allow-headers": request.headers["access-control-request-headers"] ?? "*",
    "access-control-max-age": "600",
  });
  response.end();
}

function addressOf(request: IncomingMessage): Pick<Incoming, "method" | "path" | "search" | "query"> {
  const url = request.url ?? "/";
  const mark = url.indexOf("?");
  const search = mark < 0 ? "" : url.slice(mark + 1);
  return {
    method: request.method ?? "GET",
    path: mark < 0 ? url : url.slice(0, mark),
    search,
    query: new URLSearchParams(search),
  };
}

async function readBody(request: IncomingMessage, cap: number): Promise<Buffer | "too long" | "aborted"> {
  const chunks: Buffer[] = [];
  let length = 0;
  try {
    // Without this the connection would be gone before the refusal of a long body is written.
    for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
      length += chunk.length;
      if (length > cap) return "too long";
      chunks.push(chunk);
    }
  } catch {
    return "aborted";
  }
  return Buffer.concat(chunks);
}

function send({ status, headers, json, bytes, stream }: Reply, response: ServerResponse): void {
  if (response.destroyed) return;
  if (json !== undefined) response.setHeader("content-type", "application/json; charset=utf-8");
  response.writeHead(status, headers);
  if (stream) stream(response);
  else response.end(json === undefined ? bytes : JSON.stringify(json));
}
