import { isRecord } from "./readers.ts";

const REMARKS: ReadonlySet<string> = new Set([
  "success",
  "ok",
  "error",
  "errors",
  "message",
  "msg",
  "reason",
  "detail",
  "request_id",
  "trace_id",
]);

/** An answer that tells of a failure and holds nothing else, whatever the HTTP status says. Not every service has our form. */
export const isBareRefusal = (answer: unknown): boolean =>
  isRecord(answer) &&
  // A yes may come with an empty list of errors.
  (answer["success"] === false || answer["ok"] === false || [answer["error"], answer["errors"]].flat().some(Boolean)) &&
  Object.keys(answer).every((name) => REMARKS.has(name));
