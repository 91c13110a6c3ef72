import type { CredentialKey } from "#shared/bridge/credential-calls.ts";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import { isRecord } from "#shared/readers.ts";
import { desktop } from "../desktop.ts";
import { STORAGE_KEYS, storage } from "../storage/index.ts";

type Keeper = {
  get(key: CredentialKey): string | undefined;
  /** False when the value won't outlive this run. */
  set(key: CredentialKey, value: string): boolean;
  delete(key: CredentialKey): void;
};

/** The application keeps secrets out of the page's storage, which lies on the disk as plain text. */
export const credentials: Keeper = {
  get: (key) => keeper().get(key),
  set: (key, value) => keeper().set(key, value),
  delete: (key) => keeper().delete(key),
};

type HostGroup = Required<NonNullable<DesktopBridge["authCredentials"]>>;
const keepers = new WeakMap<object, Keeper>();

function keeper(): Keeper {
  const group = desktop()?.authCredentials;
  if (!group?.get || !group.set || !group.delete || !group.onChanged) return inPageStorage;
  const known = keepers.get(group);
  if (known) return known;
  const kept = inHost(group as HostGroup);
  keepers.set(group, kept);
  moveOldSecrets(kept);
  return kept;
}

/** Asking the host stops the page, so it remembers answers until the host reports a change. */
function inHost(host: HostGroup): Keeper {
  const seen = new Map<CredentialKey, string | undefined>();
  host.onChanged((key) => seen.delete(key));
  return {
    get(key) {
      if (!seen.has(key)) seen.set(key, host.get(key) ?? undefined);
      return seen.get(key);
    },
    set(key, value) {
      const lasts = host.set(key, value);
      seen.set(key, value);
      return lasts;
    },
    delete(key) {
      host.delete(key);
      seen.set(key, undefined);
    },
  };
}

/** A plain browser has no better place. */
const inPageStorage: Keeper = {
  get(key) {
    const value = key === "aiRefreshToken" ? storage.getString(STORAGE_KEYS.aiRefreshToken) : storedSession()[key];
    return typeof value === "string" && value ? value : undefined;
  },
  set(key, value) {
    if (key === "aiRefreshToken") storage.setString(STORAGE_KEYS.aiRefreshToken, value);
    else storage.setObject(STORAGE_KEYS.session, { ...storedSession(), [key]: value });
    return true;
  },
  delete(key) {
    if (key === "aiRefreshToken") return storage.delete(STORAGE_KEYS.aiRefreshToken);
    const { [key]: _deleted, ...others } = storedSession();
    if (Object.keys(others).length) storage.setObject(STORAGE_KEYS.session, others);
    else storage.delete(STORAGE_KEYS.session);
  },
};

export function storedSession(): Record<string, unknown> {
  const stored = storage.getObject(STORAGE_KEYS.session);
  return isRecord(stored) ? stored : {};
}

/** Versions before the host's key store left the secrets in the page's storage. */
function moveOldSecrets(host: Keeper): void {
  for (const key of ["refreshToken", "idToken", "aiRefreshToken"] as const) {
    const old = inPageStorage.get(key);
    if (old === undefined) continue;
    host.set(key, old);
    inPageStorage.delete(key);
  }
}
