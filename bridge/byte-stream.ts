import { BYTES_PATH } from "#shared/bridge/bytes.ts";

/** Carries long byte arrays between page and host beside the calls that name them. */
export type ByteStream = {
  send(ticket: string, bytes: Uint8Array): Promise<void>;
  fetch(ticket: string): Promise<Uint8Array>;
};

export function byteStream(request: (path: string, options: RequestInit) => Promise<Response>): ByteStream {
  const ask = async (ticket: string, options: RequestInit) => {
    const response = await request(`${BYTES_PATH}/${ticket}`, options);
    if (!response.ok) throw new Error(`The application answered ${response.status} to a stream of bytes`);
    return response;
  };
  return {
    async send(ticket, bytes) {
      await ask(ticket, { method: "POST", body: bytes as Uint8Array<ArrayBuffer> });
    },
    async fetch(ticket) {
      return new Uint8Array(await (await ask(ticket, {})).arrayBuffer());
    },
  };
}
