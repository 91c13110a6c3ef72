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

/** Some services send an empty list of errors, or an empty record, with each success. */
const isSaid = (error: unknown): boolean =>
  typeof error === "object" && error !== null ? Object.keys(error).length > 0 : Boolean(error);

/** An answer that tells of a failure and holds nothing else, whatever the HTTP status says. Not every service has our form. */
export function isBareRefusal(answer: unknown): boolean {
  if (!isRecord(answer) || !Object.keys(answer).every((name) => REMARKS.has(name))) return false;
  const { success, ok, error, errors } = answer;
  if (success === false || ok === false) return true;
  return success !== true && ok !== true && (isSaid(error) || isSaid(errors));
}
