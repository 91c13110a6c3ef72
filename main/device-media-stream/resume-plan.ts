import type { IncomingMessage } from "node:http";

/** Which bytes a response covers, and what proves that the file is still the same when the rest is asked for. */
export type ResumePlan = { start: number; end: number; total: number | undefined; validator: string };

type Upstream = Pick<IncomingMessage, "statusCode" | "headers">;

/** Undefined for a response that can't be continued. */
export function resumePlanFor({ statusCode, headers }: Upstream): ResumePlan | undefined {
  const validator = validatorOf(headers);
  if (validator === undefined) return undefined;
  if (statusCode === 206) {
    const range = parseContentRange(headers["content-range"]);
    return range ? { ...range, validator } : undefined;
  }
  if (statusCode !== 200 || headers["accept-ranges"]?.toLowerCase() !== "bytes") return undefined;
  const total = Number(headers["content-length"]);
  return Number.isSafeInteger(total) && total > 0 ? { start: 0, end: total - 1, total, validator } : undefined;
}

/** A weak tag stands for files that only look the same, so their bytes may differ. */
const validatorOf = (headers: Upstream["headers"]): string | undefined =>
  headers.etag && !headers.etag.startsWith("W/") ? headers.etag : headers["last-modified"];

export function parseContentRange(
  text: string | undefined,
): { start: number; end: number; total: number | undefined } | null {
  const [, first, last, size] = /^bytes (\d+)-(\d+)\/(\d+|\*)$/.exec(text?.trim() ?? "") ?? [];
  if (first === undefined) return null;
  const [start, end, total] = [Number(first), Number(last), size === "*" ? undefined : Number(size)];
  const fits =
    Number.isSafeInteger(start) &&
    Number.isSafeInteger(end) &&
    end >= start &&
    (total === undefined || (Number.isSafeInteger(total) && total > end));
  return fits ? { start, end, total } : null;
}

/** Whether a response gives the rest of the same file, from this byte on. */
export function continues(plan: ResumePlan, at: number, upstream: Upstream): boolean {
  const rest = upstream.statusCode === 206 ? resumePlanFor(upstream) : undefined;
  return (
    rest?.start === at &&
    rest.end === plan.end &&
    rest.validator === plan.validator &&
    (rest.total === undefined || plan.total === undefined || rest.total === plan.total)
  );
}
