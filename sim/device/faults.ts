import type { ServerResponse } from "node:http";
import type { LostAnswer } from "../http/faults.ts";
import type { Reply } from "../http/serve.ts";

/** What can go wrong with one request. */
export type DeviceFault =
  /** The connection closes before anything ran. */
  | "reset"
  | LostAnswer
  /** The gateway refuses the token before anything ran. */
  | "reject-before-execution"
  /** A range request is answered with the whole file. */
  | "ignore-range"
  /** Every write of a streamed body goes out in two pieces. */
  | "split-writes"
  /** The JSON text of every event is spread over two data lines. */
  | "split-data"
  /** The connection closes after that many bytes of a streamed body. */
  | { cutAfter: number }
  /** After that many bytes of a streamed body nothing more comes, and the connection stays open. */
  | { silentAfter: number }
  /** The connection closes after that many bytes of the request's own body. */
  | { cutIntakeAfter: number }
  /** So many milliseconds pass before each write of a streamed body. */
  | { pace: number }
  /** Waits at this name before it runs. */
  | { hold: string }
  /** Answers this instead of running. */
  | Reply;

type Write = (chunk: Uint8Array | string, done: () => void) => void;
type Changed = (response: ServerResponse, pass: Write) => (bytes: Buffer, done: () => void) => void;

/** The reply as it leaves under a fault of its body. Streamed bodies wait for each write to leave. */
export function withFault(reply: Reply | "cut", fault: DeviceFault): Reply | "cut" {
  const changed = changedWrite(fault);
  if (reply === "cut" || !reply.stream || !changed) return reply;
  const { stream } = reply;
  return {
    ...reply,
    stream: (response) => {
      const write = changed(response, response.write.bind(response));
      const replaced: Write = (chunk, done) => write(Buffer.from(chunk as Uint8Array), done);
      response.write = replaced as typeof response.write;
      stream(response);
    },
  };
}

function changedWrite(fault: DeviceFault): Changed | undefined {
  if (fault === "split-writes") return splitWrites;
  if (fault === "split-data") return splitData;
  if (typeof fault !== "object") return undefined;
  if ("pace" in fault) return (_, pass) => (bytes, done) => void setTimeout(() => pass(bytes, done), fault.pace);
  if ("cutAfter" in fault) return stopAfter(fault.cutAfter, (response) => response.destroy());
  return "silentAfter" in fault ? stopAfter(fault.silentAfter, () => {}) : undefined;
}

const splitWrites: Changed = (_, pass) => (bytes, done) => {
  const middle = bytes.length >> 1;
  pass(bytes.subarray(0, middle), () => pass(bytes.subarray(middle), done));
};

const splitData: Changed = (_, pass) => (bytes, done) => {
  const halves = (_line: string, json: string) => {
    const middle = json.length >> 1;
    return `data: ${json.slice(0, middle)}\ndata: ${json.slice(middle)}`;
  };
  pass(bytes.toString("utf8").replace(/^data: (.*)$/gm, halves), done);
};

const stopAfter =
  (count: number, stop: (response: ServerResponse) => void): Changed =>
  (response, pass) => {
    let left = count;
    return (bytes, done) => {
      const part = bytes.subarray(0, left);
      left -= part.length;
      pass(part, () => (left > 0 ? done() : stop(response)));
    };
  };

/** The body of a request whose connection ends after so many bytes. */
export async function* cutIntake(flowing: AsyncIterable<Buffer>, count: number): AsyncGenerator<Buffer> {
  let left = count;
  for await (const chunk of flowing) {
    yield chunk.subarray(0, left);
    left -= chunk.length;
    if (left <= 0) throw new IntakeCut();
  }
}

export class IntakeCut extends Error {}
