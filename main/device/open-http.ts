import { Agent, request as httpRequest, type ClientRequest, type IncomingMessage } from "node:http";
import { Agent as SecureAgent, request as httpsRequest } from "node:https";
import { pipeline } from "node:stream/promises";
import { isRead, type TransportStage } from "#shared/local-http.ts";
import { whenTimeIsUp } from "./time-up.ts";

/** A long body that is read while it leaves, and only once there is a connection to take it. */
export type FlowingBody = { readonly size: number; read(): AsyncIterable<Uint8Array> };

export type HttpSend = {
  url: string;
  method: string;
  headers: Record<string, string>;
  body?: Uint8Array | FlowingBody | undefined;
  /** The longest wait for a connection. */
  connectMs?: number | undefined;
  /** The longest wait for the response's headers. */
  headersMs?: number | undefined;
  /** Takes no connection that was used before. */
  freshConnection?: boolean | undefined;
  agents?: Agents | undefined;
  /** Hears of every piece that leaves or arrives. */
  onLife?: (() => void) | undefined;
  /** How many bytes of a flowing body have left. */
  onSent?: ((bytes: number) => void) | undefined;
};

export type Agents = { http: Agent; https: SecureAgent };

/**
 * Idle connections are given up early: one that the device closes at the same moment as the next request takes it
 * would lose that request.
 */
export const newAgents = (maxSockets: number): Agents => {
  const options = { keepAlive: true, maxSockets, timeout: 4000 };
  return { http: new Agent(options), https: new SecureAgent(options) };
};

const ordinary = newAgents(64);

/** How far an exchange has come. Its failure is told by this. */
export type Progress = { stage: TransportStage; reached: boolean };

/** A time limit ran out. The message names the limit. */
export class TimeUp extends Error {
  readonly code = "ETIMEDOUT";

  constructor(limitMs: number) {
    super(`timeout ${limitMs}ms`);
  }
}

/** Sends one request and answers once the response's headers are there. The signal ends also the response's body. */
export async function openHttp(
  send: HttpSend,
  signal: AbortSignal,
  progress: Progress = { stage: "connect", reached: false },
): Promise<IncomingMessage> {
  const first = begin(send, signal, progress);
  try {
    return await first.response;
  } catch (error) {
    const wentStale = first.request.reusedSocket && (error as NodeJS.ErrnoException).code === "ECONNRESET";
    // The device had closed the idle connection. Only a read may be sent again, for nobody knows what became of it.
    if (!wentStale || signal.aborted || !isRead(send.method)) throw error;
    return begin({ ...send, freshConnection: true }, signal, progress).response;
  }
}

function begin(send: HttpSend, signal: AbortSignal, progress: Progress) {
  signal.throwIfAborted();
  const { url, method, headers, body, agents = ordinary, onLife } = send;
  const flowing = body && !(body instanceof Uint8Array) ? body : undefined;
  const secure = url.startsWith("https:");
  const kept = secure ? agents.https : agents.http;
  const request = (secure ? httpsRequest : httpRequest)(url, {
    method,
    headers,
    agent: send.freshConnection ? false : kept,
    signal,
  });
  const response = new Promise<IncomingMessage>((resolve, reject) => {
    const failAfter = (ms: number | undefined) =>
      ms === undefined ? () => {} : whenTimeIsUp(ms, () => request.destroy(new TimeUp(ms)));
    const answered = failAfter(send.headersMs);
    const connected = () => {
      progress.reached = true;
      progress.stage = "request";
      if (flowing) void letFlow(request, flowing, send, signal);
    };
    request.on("socket", (socket) => {
      if (!socket.connecting) return connected();
      const stopWaiting = failAfter(send.connectMs);
      socket.once("close", stopWaiting);
      socket.once(secure ? "secureConnect" : "connect", () => {
        stopWaiting();
        connected();
        onLife?.();
      });
    });
    request.on("response", (response) => {
      answered();
      onLife?.();
      // A reader hears of a broken body by itself; a body that nobody reads may break unheard.
      response.on("error", () => {});
      resolve(response);
    });
    request.on("error", (error) => {
      answered();
      reject(signal.aborted ? (signal.reason as Error) : error);
    });
    // An answer that switches to another protocol ends the connection without a word.
    request.on("close", () => {
      answered();
      reject(Object.assign(new Error("the connection closed without an answer"), { code: "ECONNRESET" }));
    });
  });
  if (body instanceof Uint8Array) sendInPieces(request, body, onLife);
  else if (!flowing) request.end();
  return { request, response };
}

/** What goes wrong on the way ends the request, which tells of it. */
async function letFlow(
  request: ClientRequest,
  body: FlowingBody,
  { onLife, onSent }: Pick<HttpSend, "onLife" | "onSent">,
  signal: AbortSignal,
): Promise<void> {
  async function* counted() {
    let sent = 0;
    for await (const piece of body.read()) {
      yield piece;
      sent += piece.length;
      onLife?.();
      onSent?.(sent);
    }
    if (sent < body.size) throw new Error("the file has become shorter");
  }
  await pipeline(counted, request, { signal }).catch((error: Error) => request.destroy(error));
}

const PIECE = 64 * 1024;

/** Piece by piece, because a long body on a slow network is a sign of life for as long as it moves. */
function sendInPieces(request: ClientRequest, body: Uint8Array, onLife: (() => void) | undefined): void {
  let at = 0;
  const more = () => {
    while (at < body.length) {
      const piece = body.subarray(at, at + PIECE);
      at += piece.length;
      if (request.write(piece) || at === body.length) continue;
      request.once("drain", () => {
        onLife?.();
        more();
      });
      return;
    }
    request.end();
  };
  more();
}
