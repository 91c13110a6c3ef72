import { BYTES_PATH, FLOWS_PATH } from "#shared/bridge/bytes.ts";
import type { PagePort, PortRequest } from "#shared/page-port.ts";

/** Carries long byte arrays between page and host beside the calls that name them. */
export type ByteStream = {
  send(ticket: string, bytes: Uint8Array): Promise<void>;
  fetch(ticket: string): Promise<Uint8Array>;
  /** Lasts until the host has read the blob to its end, or until the signal. */
  flow(ticket: string, blob: Blob, signal: AbortSignal): Promise<void>;
};

export function byteStream(port: Pick<PagePort, "fetch">): ByteStream {
  const ask = async (path: string, options?: PortRequest) => {
    const response = await port.fetch(path, options);
    if (!response.ok) throw new Error(`The application answered ${response.status} to a stream of bytes`);
    return response;
  };
  return {
    async send(ticket, bytes) {
      await ask(`${BYTES_PATH}/${ticket}`, { method: "POST", body: bytes as Uint8Array<ArrayBuffer> });
    },
    async fetch(ticket) {
      return new Uint8Array(await (await ask(`${BYTES_PATH}/${ticket}`)).arrayBuffer());
    },
    async flow(ticket, blob, signal) {
      await ask(`${FLOWS_PATH}/${ticket}`, { method: "POST", body: blob, signal });
    },
  };
}
