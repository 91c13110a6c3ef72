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
  try {
    // The headers of a long operation leave before its first result.
    response.flushHeaders();
    for await (const chunk of body()) {
      if (response.destroyed) return;
      await new Promise<void>((resolve) => response.write(chunk, () => resolve()));
    }
    response.end();
  } catch {
    response.destroy();
  }
}

export type StreamEvent = { event: string; data: unknown };

/** Server-sent events. A failure of the source arrives as an "error" event. */
export const eventStream = (events: () => AsyncIterable<StreamEvent>): Reply =>
  streamed(200, { "content-type": "text/event-stream", "cache-control": "no-cache" }, async function* () {
    try {
      for await (const event of events()) yield eventText(event);
    } catch (error) {
      yield eventText({ event: "error", data: { code: 65000, msg: String(error) } });
    }
  });

const eventText = ({ event, data }: StreamEvent) => `event: ${event}\ndata: ${JSON.stringify(data)}\n\n`;
