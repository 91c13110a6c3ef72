import type { ServerResponse } from "node:http";
import type { Reply } from "../http/serve.ts";

/** A body that is made while it leaves. When the client goes, the source ends too. */
export function streamed(
  status: number,
  headers: Record<string, string>,
  body: () => AsyncIterable<Uint8Array | string>,
): Reply {
  return { status, headers, stream: (response) => void send(response, body) };
}

async function send(response: ServerResponse, body: () => AsyncIterable<Uint8Array | string>): Promise<void> {
  const gone = new Promise<void>((resolve) => response.once("close", () => resolve()));
  try {
    // The headers of a long operation leave before its first result.
    response.flushHeaders();
    for await (const chunk of body()) {
      await Promise.race([new Promise<void>((resolve) => response.write(chunk, () => resolve())), gone]);
      if (response.destroyed) return;
    }
    response.end();
  } catch {
    response.destroy();
  }
}

export type StreamEvent = { event: string; data: unknown };

const PING_MS = 15_000;

/** Server-sent events. Long silences are filled with pings; a failure of the source arrives as an "error" event. */
const HEADERS = { "content-type": "text/event-stream", "cache-control": "no-cache" };

/** A stream with one kind of event needn't name it, nor leave a blank behind the colon. */
export const unnamedEvents = (events: () => AsyncIterable<StreamEvent>): Reply =>
  withPings(
    streamed(200, HEADERS, async function* () {
      for await (const { data } of events()) yield `data:${JSON.stringify(data)}\n\n`;
    }),
  );

export const eventStream = (events: () => AsyncIterable<StreamEvent>): Reply =>
  withPings(
    streamed(200, HEADERS, async function* () {
      try {
        for await (const event of events()) yield eventText(event);
      } catch (error) {
        yield eventText({ event: "error", data: { code: 65000, msg: String(error) } });
      }
    }),
  );

/** Events without a name, which say themselves what they are. */
export const eventLine = (events: () => AsyncIterable<unknown>): Reply =>
  withPings(
    streamed(200, HEADERS, async function* () {
      for await (const event of events()) yield `data: ${JSON.stringify(event)}\n\n`;
    }),
  );

function withPings(reply: Reply): Reply {
  return {
    ...reply,
    stream: (response) => {
      const ping = setInterval(() => response.write(eventText({ event: "ping", data: {} }), () => {}), PING_MS);
      response.once("close", () => clearInterval(ping));
      reply.stream?.(response);
    },
  };
}

const eventText = ({ event, data }: StreamEvent) => `event: ${event}\ndata: ${JSON.stringify(data)}\n\n`;
