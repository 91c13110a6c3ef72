import type { ServerResponse } from "node:http";
import type { Reply } from "../http/serve.ts";

/** What can go wrong with one request. */
export type DeviceFault =
  /** The connection closes before anything ran. */
  | "reset"
  /** It runs, and the connection closes without an answer. */
  | "lost-answer"
  /** The gateway refuses the token before anything ran. */
  | "reject-before-execution"
  /** A range request is answered with the whole file. */
  | "ignore-range"
  /** Every write of a streamed body goes out in two pieces. */
  | "split-writes"
  /** The connection closes after that many bytes of a streamed body. */
  | { cutAfter: number }
  /** Waits at this name before it runs. */
  | { hold: string }
  /** Answers this instead of running. */
  | { status: number; json?: unknown; headers?: Record<string, string> };

/** The reply as it leaves under a fault of its body. */
export function withFault(reply: Reply | "cut", fault: DeviceFault): Reply | "cut" {
  if (reply === "cut" || !reply.stream) return reply;
  const { stream } = reply;
  if (fault === "split-writes") return { ...reply, stream: (response) => stream(splitting(response)) };
  if (typeof fault === "object" && "cutAfter" in fault)
    return { ...reply, stream: (response) => stream(cutting(response, fault.cutAfter)) };
  return reply;
}

type Write = (chunk: Uint8Array | string, done: () => void) => void;

/** A response whose body writes go through `write`; streamed bodies wait for each write to leave. */
function writingBy(response: ServerResponse, write: (bytes: Buffer, done: () => void, pass: Write) => void) {
  const pass: Write = response.write.bind(response);
  const replaced: Write = (chunk, done) => write(Buffer.from(chunk as Uint8Array), done, pass);
  response.write = replaced as typeof response.write;
  return response;
}

const splitting = (response: ServerResponse) =>
  writingBy(response, (bytes, done, pass) => {
    const middle = bytes.length >> 1;
    pass(bytes.subarray(0, middle), () => pass(bytes.subarray(middle), done));
  });

function cutting(response: ServerResponse, after: number): ServerResponse {
  let left = after;
  return writingBy(response, (bytes, done, pass) => {
    const part = bytes.subarray(0, left);
    left -= part.length;
    pass(part, () => {
      if (left === 0) response.destroy();
      done();
    });
  });
}
