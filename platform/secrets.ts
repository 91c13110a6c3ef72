import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import type { Secrets } from "./services.ts";
import type { Log } from "./shell.ts";

const CIPHER = "aes-256-gcm";
export const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
/** The system may ask its user to open the key store first. */
const PATIENCE = 30_000;

export function secretsWithKey(key: Uint8Array): Secrets {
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

/** Locks with a key that the system's key store keeps; undefined on a computer without one. */
export async function secretsOfKeyStore(application: string, log: Log): Promise<Secrets | undefined> {
  try {
    const { AsyncEntry } = await import("@napi-rs/keyring");
    // The other store of Linux forgets everything when the computer goes off.
    const entry = new AsyncEntry(application, "storage key", { linux: { store: "secret-service" } });
    const late = AbortSignal.timeout(PATIENCE);
    // Only a store that says that it has no key gets a new one: the old one opens what is locked already.
    const kept = await entry.getPassword(late);
    if (kept === null) await entry.setPassword(randomBytes(KEY_BYTES).toString("base64"), late);
    const key = Buffer.from(kept ?? (await entry.getPassword(late)) ?? "", "base64");
    if (key.length !== KEY_BYTES) throw new Error("the key store doesn't give back what it got");
    return secretsWithKey(key);
  } catch (error) {
    const reason = error instanceof Error ? error.message : "unknown reason";
    log("warning", `[shell] this computer offers no key store: ${reason}`);
    return undefined;
  }
}
