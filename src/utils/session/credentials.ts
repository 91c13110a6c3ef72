import type { CredentialKey } from "#shared/bridge/credential-calls.ts";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import { isRecord } from "#shared/readers.ts";
import { desktop } from "../desktop.ts";
import { STORAGE_KEYS, storage } from "../storage/index.ts";

/** Empty texts delete. */
type Changes = Partial<Record<CredentialKey, string>>;

type Keeper = {
  get(key: CredentialKey): string | undefined;
  /** False when a value won't outlive this run. */
  put(changes: Changes): boolean;
};

/** The application keeps secrets out of the page's storage, which lies on the disk as plain text. */
export const credentials: Keeper = {
  get: (key) => keeper().get(key),
  put: (changes) => keeper().put(changes),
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
    put(changes) {
      const outlives = entriesOf(changes).map(([key, value]) => {
        seen.set(key, value || undefined);
        return value ? host.set(key, value) : host.delete(key);
      });
      return !outlives.includes(false);
    },
  };
}

const entriesOf = (changes: Changes) => Object.entries(changes) as [CredentialKey, string][];

/** A plain browser has no better place. */
const inPageStorage: Keeper = {
  get(key) {
    const value = key === "aiRefreshToken" ? storage.getString(STORAGE_KEYS.aiRefreshToken) : storedSession()[key];
    return typeof value === "string" && value ? value : undefined;
  },
  put({ aiRefreshToken, ...changes }) {
    if (aiRefreshToken) storage.setString(STORAGE_KEYS.aiRefreshToken, aiRefreshToken);
    else if (aiRefreshToken === "") storage.delete(STORAGE_KEYS.aiRefreshToken);
    const changed = entriesOf(changes);
    if (!changed.length) return true;
    // In one step: another window must not see a new token beside an old one.
    const kept = Object.entries({ ...storedSession(), ...changes }).filter(([, value]) => value !== "");
    if (kept.length) storage.setObject(STORAGE_KEYS.session, Object.fromEntries(kept));
    else storage.delete(STORAGE_KEYS.session);
    return true;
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
    host.put({ [key]: old });
    inPageStorage.put({ [key]: "" });
  }
}
