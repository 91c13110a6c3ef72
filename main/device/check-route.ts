import { IDENTITY_PATH, identityQuestion, isProven } from "#shared/device-proof.ts";
import { canonicalSn } from "#shared/device-serial.ts";
import { either, mapped, optional, readJson, record, text } from "#shared/readers.ts";
import { sendLocalHttp } from "./local-http.ts";
import { socketTo } from "./socket-to.ts";
import { whenTimeIsUp } from "./time-up.ts";

/** Another device answers at this address. */
export class RouteVerificationFatalError extends Error {
  override readonly cause: Error;

  constructor(found: string) {
    const cause = new Error(`The address belongs to device ${found}`);
    super(cause.message);
    this.cause = cause;
  }
}

/** The device that is meant. Without its key it is known by its number alone, which anybody can repeat. */
export type ExpectedDevice = { readonly sn: string; readonly identityKey?: string | undefined };

const identity = record({ device_sn: text(256), proof: optional(text(256)) });
/** Some devices say it without an envelope. */
const info = either(
  identity,
  mapped(record({ data: identity }), ({ data }) => data),
);
const ask = { method: "GET", headers: {}, maxBytes: 65_536 };

/** For a connection, and for all of it. A busy device takes connections long before it answers. */
export type Patience = { connectMs?: number; timeoutMs: number };

/** Resolves once the device behind the address has proven who it is; nothing else is ever sent there before. */
export async function verifyRoute(
  baseUrl: string,
  { sn, identityKey }: ExpectedDevice,
  signal: AbortSignal,
  patience: Patience,
): Promise<void> {
  const { path, question } = identityQuestion(canonicalSn(sn) ?? sn, baseUrl);
  const answer = await sendLocalHttp(
    { ...ask, url: baseUrl + (identityKey ? path : IDENTITY_PATH), ...patience },
    signal,
  );
  signal.throwIfAborted();
  const found = answer.ok && answer.status === 200 ? readJson(answer.body, info) : undefined;
  if (!found?.device_sn) throw new Error(answer.ok ? `The device answered ${answer.status}` : answer.error);
  const isNamed = canonicalSn(found.device_sn) === canonicalSn(sn);
  if (!isNamed || (identityKey && !(await isProven(question, identityKey, found.proof))))
    throw new RouteVerificationFatalError(isNamed ? `that only calls itself ${sn}` : found.device_sn);
  signal.throwIfAborted();
}

/**
 * Whether anything answers there. A device whose services are starting does, with an error. Asked every second for as long
 * as a window shows the device, so it sends the bare request and waits for the first word: a whole exchange costs twice as
 * much of the processor.
 */
export function probeRoute(
  baseUrl: string,
  signal: AbortSignal,
  { connectMs, timeoutMs }: Patience = { timeoutMs: 2000 },
): Promise<boolean> {
  if (signal.aborted) return Promise.resolve(false);
  return new Promise((resolve) => {
    // A connection of its own: an old one can stand long after the network is gone.
    const socket = socketTo(baseUrl);
    const end = () => socket.destroy();
    const answered = whenTimeIsUp(timeoutMs, end);
    const connected = connectMs === undefined ? () => {} : whenTimeIsUp(connectMs, end);
    let answers = false;
    socket.on("connect", connected);
    socket.on("data", (first) => {
      answers = first.toString("latin1", 0, 5) === "HTTP/";
      end();
    });
    socket.on("error", () => {});
    socket.on("close", () => {
      answered();
      connected();
      signal.removeEventListener("abort", end);
      resolve(answers && !signal.aborted);
    });
    signal.addEventListener("abort", end);
    socket.write(`GET /health HTTP/1.1\r\nHost: ${new URL(baseUrl).host}\r\nConnection: close\r\n\r\n`);
  });
}
