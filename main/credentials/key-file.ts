import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import type { Secrets } from "#platform/services.ts";
import { writeAtomicNow } from "../files/atomic-file.ts";

const CIPHER = "aes-256-gcm";
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/**
 * Locks texts with a key that lies in a file of this user. That keeps them from nobody who can read the user's files,
 * so it only stands in for a key store where the accounts are played ones.
 */
export function secretsWithKeyFile(path: string): Secrets {
  const key = readKey(path) ?? makeKey(path);
  return {
    lock(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, key, nonce);
      const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), body]);
    },
    unlock(locked) {
      try {
        const decipher = createDecipheriv(CIPHER, key, locked.subarray(0, NONCE_BYTES));
        decipher.setAuthTag(locked.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
        const body = locked.subarray(NONCE_BYTES + TAG_BYTES);
        return Buffer.concat([decipher.update(body), decipher.final()]).toString("utf8");
      } catch {
        return undefined;
      }
    },
  };
}

function readKey(path: string): Buffer | undefined {
  try {
    const key = Buffer.from(readFileSync(path, "utf8"), "base64");
    return key.length === KEY_BYTES ? key : undefined;
  } catch {
    return undefined;
  }
}

function makeKey(path: string): Buffer {
  const key = randomBytes(KEY_BYTES);
  writeAtomicNow(path, key.toString("base64"));
  return key;
}
