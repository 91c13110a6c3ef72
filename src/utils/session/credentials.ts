import type { CredentialKey } from "#shared/bridge/credential-calls.ts";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import { plainRecord, readJson } from "#shared/readers.ts";
import { desktop } from "../desktop.ts";
import { STORAGE_KEYS } from "../storage/index.ts";
import { sessionState } from "./session-state.ts";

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
    const value = key === "aiRefreshToken" ? sessionState.get(STORAGE_KEYS.aiRefreshToken) : storedSession()[key];
    return typeof value === "string" && value ? value : undefined;
  },
  put({ aiRefreshToken, ...changes }) {
    const outlives = aiRefreshToken === undefined || keepOrDelete(STORAGE_KEYS.aiRefreshToken, aiRefreshToken);
    const changed = entriesOf(changes);
    if (!changed.length) return outlives;
    // In one step: another window must not see a new token beside an old one.
    const kept = Object.entries({ ...storedSession(), ...changes }).filter(([, value]) => value !== "");
    const session = kept.length ? JSON.stringify(Object.fromEntries(kept)) : "";
    return keepOrDelete(STORAGE_KEYS.session, session) && outlives;
  },
};

function keepOrDelete(key: string, text: string): boolean {
  if (text) return sessionState.set(key, text);
  sessionState.delete(key);
  return true;
}

export const storedSession = (): Record<string, unknown> =>
  readJson(sessionState.get(STORAGE_KEYS.session) ?? "", plainRecord) ?? {};

/** Versions before the host's key store left the secrets in the page's storage. */
function moveOldSecrets(host: Keeper): void {
  for (const key of ["refreshToken", "idToken", "aiRefreshToken"] as const) {
    const old = inPageStorage.get(key);
    if (old === undefined) continue;
    host.put({ [key]: old });
    inPageStorage.put({ [key]: "" });
  }
}
