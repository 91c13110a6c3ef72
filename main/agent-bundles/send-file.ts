import { createReadStream } from "node:fs";
import { finished } from "node:stream/promises";
import { openHttp } from "../device/open-http.ts";

type Sending = {
  path: string;
  /** The part of the file that goes; without an end all of it. */
  from?: number;
  size: number;
  url: string;
  headers: Record<string, string>;
  signal: AbortSignal;
  /** How long nothing may move. */
  idleMs: number;
  late: string;
  onSent?: (bytes: number) => void;
};

/** Puts a part of a file to an address, read while it leaves. Answers the status. */
export async function putFilePart(sending: Sending): Promise<number> {
  const { path, from = 0, size, url, headers, signal, idleMs, late, onSent } = sending;
  const ended = new AbortController();
  const end = () => ended.abort(signal.reason);
  signal.throwIfAborted();
  signal.addEventListener("abort", end, { once: true });
  const timer = setTimeout(() => ended.abort(new Error(late)), idleMs);
  const onLife = () => void timer.refresh();
  const read = () => createReadStream(path, { start: from, end: from + size - 1, highWaterMark: 256 * 1024 });
  try {
    const body = { size, read };
    const named = { ...headers, "content-length": String(size) };
    const send = { url, method: "PUT", headers: named, body, freshConnection: true, onLife, ...(onSent && { onSent }) };
    const response = await openHttp(send, ended.signal);
    response.on("data", onLife);
    await finished(response);
    return response.statusCode ?? 0;
  } finally {
    clearTimeout(timer);
    signal.removeEventListener("abort", end);
  }
}
