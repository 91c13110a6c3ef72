/** A name below the target folder that an upload can't have. */
export class UploadRelError extends Error {
  constructor(reason: string) {
    super(`invalid upload name: ${reason}`);
  }
}

/** What is wrong with a relative name; undefined for a good one. */
export function flawOfRel(rel: unknown): string | undefined {
  if (typeof rel !== "string" || rel === "") return "empty";
  if (rel.includes("\0")) return "NUL";
  if (rel.includes("\\")) return "backslash";
  if (rel.startsWith("/")) return "absolute";
  return rel.split("/").some((segment) => ["", ".", ".."].includes(segment)) ? "bad segment" : undefined;
}

export function assertUploadRel(rel: unknown): asserts rel is string {
  const flaw = flawOfRel(rel);
  if (flaw) throw new UploadRelError(flaw);
}
