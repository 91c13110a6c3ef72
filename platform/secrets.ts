import { execFile } from "node:child_process";
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { createRequire } from "node:module";
import { promisify } from "node:util";
import type { Secrets } from "./services.ts";
import type { Log } from "./shell.ts";
import { askingWindows } from "./windows/key-store.ts";

const CIPHER = "aes-256-gcm";
export const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
/** The system may ask its user to open the key store first. A Mac does so with a window of its own, and it always answers. */
const PATIENCE = process.platform === "darwin" ? 300_000 : 30_000;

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

/** Runs alone in a process of its own, which travels as text, and tells the key there. */
function tellKey(library: string, application: string, length: string): void {
  const { createRequire } = process.getBuiltinModule("node:module");
  const { Entry } = createRequire(library)(library) as typeof import("@napi-rs/keyring");
  // The other store of Linux forgets everything when the computer goes off.
  const entry = new Entry(application, "storage key", { linux: { store: "secret-service" } });
  // Some systems ask their user at each call.
  let key = entry.getPassword();
  // Only a store that says that it has no key gets a new one: the old one opens what is locked already.
  if (key === null) {
    const { randomBytes } = process.getBuiltinModule("node:crypto");
    entry.setPassword(randomBytes(Number(length)).toString("base64"));
    key = entry.getPassword();
  }
  process.stdout.write(key ?? "");
}

/** The package for it needs a library on Windows that a fresh one hasn't. */
function askingKeyStore(application: string): string[] {
  if (process.platform === "win32") return askingWindows(application, KEY_BYTES);
  const library = createRequire(import.meta.url).resolve("@napi-rs/keyring");
  const script = `try { (${tellKey.toString()})(...process.argv.slice(1)) } catch (error) { console.error(error.message); process.exit(1) }`;
  return ["-e", script, library, application, String(KEY_BYTES)];
}

/**
 * Locks with a key that the system's key store keeps; undefined on a computer without one. Whoever asks the store stands
 * still until it answers, and on some systems it never does. So that isn't this process.
 */
export async function secretsOfKeyStore(
  application: string,
  log: Log,
  patienceMs = PATIENCE,
): Promise<Secrets | undefined> {
  try {
    const asked = promisify(execFile)(process.execPath, askingKeyStore(application), {
      timeout: patienceMs,
      killSignal: "SIGKILL",
      windowsHide: true,
    });
    const key = Buffer.from((await asked).stdout, "base64");
    if (key.length !== KEY_BYTES) throw new Error("it doesn't give back what it got");
    return secretsWithKey(key);
  } catch (error) {
    const { killed, stderr, message } = error as Error & { killed?: boolean; stderr?: string };
    const reason = killed ? "it doesn't answer" : stderr?.trim() || message;
    log("warning", `[shell] this computer offers no key store: ${reason}`);
    return undefined;
  }
}
