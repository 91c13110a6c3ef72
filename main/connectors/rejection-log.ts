import { appendFileSync, mkdirSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { renameSync } from "#platform/rename.ts";
import type { Log } from "#platform/shell.ts";
import { type AuthorizationUrlRejection, redactForDisk } from "#shared/authorization/refused-addresses.ts";

const ROTATE_BYTES = 262_144;

export type RejectionSource = "renderer" | "main";
type Noted = Pick<AuthorizationUrlRejection, "rawValue" | "host" | "allowedOrigins"> & { referenceId: string | null };
export type AppendRejection = (rejection: Noted, source: RejectionSource, now: Date) => void;

export const authorizationRejectionLogPath = (folder: string): string =>
  join(folder, "logs", "refused-authorization-addresses.log");

/** Notes refused addresses for the support, without what they carried. There are never more than two files. */
export function rejectionLog(path: string, log: Log): AppendRejection {
  return ({ referenceId, host, rawValue, allowedOrigins }, source, now) => {
    const line = {
      at: now.toISOString(),
      source,
      referenceId,
      host,
      redactedUrl: redactForDisk(rawValue),
      allowedOrigins,
    };
    try {
      if ((statSync(path, { throwIfNoEntry: false })?.size ?? 0) > ROTATE_BYTES) renameSync(path, `${path}.old`);
    } catch {
      // A line in a long file is better than none.
    }
    try {
      mkdirSync(dirname(path), { recursive: true });
      appendFileSync(path, `${JSON.stringify(line)}\n`, { mode: 0o600 });
    } catch (error) {
      const reason = error instanceof Error ? error.name : typeof error;
      log("error", "[external-authorization] could not write the rejection log", { reason });
    }
  };
}
