import { count, dictionary, finite, flag, oneOf, optional, record, text, whole } from "../readers.ts";
import { deviceWindows, everyWindow, fixed, group, oneWay, request } from "./kinds.ts";

const LONGEST_BODY = 256 * 1024 * 1024;
const headers = dictionary(text(65_536), 256);

export const netFetchRequest = record({
  url: text(65_536),
  method: optional(text(32)),
  headers: optional(headers),
  body: optional(text(LONGEST_BODY)),
  bodyBase64: optional(text(LONGEST_BODY)),
  requestId: optional(text(128)),
  timeoutMs: optional(finite),
  /** "base64" asks for the body's bytes; else it is answered as text. */
  responseType: optional(oneOf("base64", "text")),
  maxBytes: optional(count),
  /** With "base64": cut the body at `maxBytes` instead of failing. */
  truncate: optional(flag),
});

export const netFetchAnswer = record({
  ok: flag,
  status: whole,
  headers,
  body: text(LONGEST_BODY),
  bodyBase64: optional(text(LONGEST_BODY)),
  truncated: optional(flag),
});

/** Requests to the outside, free of the page's origin rules. Devices have calls of their own. */
export const networkCalls = group("", {
  /** Where the cloud is, for each region that has one. */
  clouds: fixed({ value: (page) => page.clouds, to: everyWindow }),
  netFetch: request({ accepts: netFetchRequest, answers: netFetchAnswer, from: deviceWindows }),
  abortNetFetch: oneWay({ accepts: text(128), from: deviceWindows }),
});
