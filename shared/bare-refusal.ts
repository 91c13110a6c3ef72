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
  (answer["success"] === false || answer["ok"] === false || Boolean(answer["error"] ?? answer["errors"])) &&
  Object.keys(answer).every((name) => REMARKS.has(name));
