import { BYTES_PATH } from "#shared/bridge/bytes.ts";
import type { PagePort } from "#shared/page-port.ts";

/** Carries long byte arrays between page and host beside the calls that name them. */
export type ByteStream = {
  send(ticket: string, bytes: Uint8Array): Promise<void>;
  fetch(ticket: string): Promise<Uint8Array>;
};

export function byteStream(port: Pick<PagePort, "fetch">): ByteStream {
  const ask = async (ticket: string, options: Parameters<PagePort["fetch"]>[1]) => {
    const response = await port.fetch(`${BYTES_PATH}/${ticket}`, options);
    if (!response.ok) throw new Error(`The application answered ${response.status} to a stream of bytes`);
    return response;
  };
  return {
    async send(ticket, bytes) {
      await ask(ticket, { method: "POST", body: bytes });
    },
    async fetch(ticket) {
      return new Uint8Array(await (await ask(ticket, {})).arrayBuffer());
    },
  };
}
