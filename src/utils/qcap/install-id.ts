import { STORAGE_KEYS, storage } from "../storage/index.ts";
import { hexNonce } from "./hex.ts";

let unstored: string | undefined;

/** Names this installation to the cloud, not its user. Made by whoever asks first. */
export function getWebInstallId(): string {
  const key = STORAGE_KEYS.qcapInstallId;
  try {
    const stored = storage.getString(key) ?? "";
    if (/^web-[0-9a-f]{32}$/.test(stored)) return stored;
    const made = `web-${hexNonce(16)}`;
    storage.setString(key, made);
    return made;
  } catch {
    return (unstored ??= `web-${hexNonce(16)}`);
  }
}
