import { randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import { KEY_BYTES, secretsWithKey } from "#platform/secrets.ts";
import type { Secrets } from "#platform/services.ts";
import type { Log } from "#platform/shell.ts";
import { writeAtomicNow } from "../files/atomic-file.ts";
import { setAside } from "../files/state-file.ts";

/**
 * Locks texts with a key that lies in a file of this user. That keeps them from nobody who can read the user's files,
 * so it only stands in for a key store where the accounts are played ones.
 */
export const secretsWithKeyFile = (path: string, log: Log): Secrets =>
  secretsWithKey(readKey(path, log) ?? makeKey(path));

function readKey(path: string, log: Log): Buffer | undefined {
  try {
    const key = Buffer.from(readFileSync(path, "utf8"), "base64");
    if (key.length === KEY_BYTES) return key;
    setAside(path, log);
    return undefined;
  } catch {
    return undefined;
  }
}

function makeKey(path: string): Buffer {
  const key = randomBytes(KEY_BYTES);
  writeAtomicNow(path, key.toString("base64"));
  return key;
}
