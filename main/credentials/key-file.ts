import { randomBytes } from "node:crypto";
import { KEY_BYTES, secretsWithKey } from "#platform/secrets.ts";
import type { Secrets } from "#platform/services.ts";
import type { Log } from "#platform/shell.ts";
import { stateFile } from "#platform/state-file.ts";

function readKey(stored: string): Buffer | undefined {
  const key = Buffer.from(stored, "base64");
  return key.length === KEY_BYTES ? key : undefined;
}

/**
 * Locks texts with a key that lies in a file of this user. That keeps them from nobody who can read the user's files,
 * so it only stands in for a key store where the accounts are played ones. Undefined when no key can be kept.
 */
export function secretsWithKeyFile(path: string, log: Log): Secrets | undefined {
  const file = stateFile(path, readKey, log);
  const kept = file.read();
  if (kept) return secretsWithKey(kept);
  const key = randomBytes(KEY_BYTES);
  try {
    file.write(key.toString("base64"));
    return secretsWithKey(key);
  } catch (error) {
    log("error", "[auth-credentials] no key can be kept: a sign-in ends with the application", error);
    return undefined;
  }
}
