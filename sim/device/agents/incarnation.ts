import { createHash } from "node:crypto";

/** Tells an agent from an earlier one that had its id. */
export const incarnationOf = ({ id, created_at }: { id: string; created_at?: string | undefined }): string =>
  createHash("sha256")
    .update(`${id} ${created_at ?? ""}`)
    .digest("hex")
    .slice(0, 24);
