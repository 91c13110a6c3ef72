import { constant, filledText, optional, readJson, record, text, type Reader, type ReadBy } from "#shared/readers.ts";
import { STORAGE_KEYS, storage } from "../storage/index.ts";
import { storedSession } from "./credentials.ts";
import { getSessionEpoch, type SessionEpoch } from "./epoch.ts";
import { sessionState } from "./session-state.ts";
import { userInfo } from "./user-info.ts";

const stamped = <T>(value: Reader<T>) => optional(record({ value, epoch: text(32) }));

const scopedIdentity = record({
  version: constant(1),
  userId: stamped(filledText(768)),
  userInfo: stamped(userInfo),
  pendingOwner: stamped(filledText(768)),
});
/** Who is signed in. Each value holds only in the session epoch in which it was written. */
export type ScopedIdentity = ReadBy<typeof scopedIdentity>;
export type Identity = {
  [Name in Exclude<keyof ScopedIdentity, "version">]?: NonNullable<ScopedIdentity[Name]>["value"];
};

const nobody: ScopedIdentity = { version: 1 };

export function readScopedIdentity(): ScopedIdentity {
  adoptOldIdentity();
  return readJson(sessionState.get(STORAGE_KEYS.authScopedIdentity) ?? "", scopedIdentity) ?? nobody;
}

/** The values of the current session. */
export function currentIdentity(): Identity {
  const epoch = getSessionEpoch();
  const { version: _version, ...stampedValues } = readScopedIdentity();
  return Object.fromEntries(
    Object.entries(stampedValues).flatMap(([name, entry]) => (entry.epoch === epoch ? [[name, entry.value]] : [])),
  );
}

export function keepIdentity(identity: Identity): void {
  store({ ...readScopedIdentity(), ...stamp(identity, getSessionEpoch()) });
}

/** Forgets who was signed in. The values hold as soon as the epoch begins. */
export function replaceIdentity(identity: Identity, epoch: SessionEpoch): void {
  sessionState.set(STORAGE_KEYS.authScopedIdentityMigrated, "1");
  store({ ...nobody, ...stamp(identity, epoch) });
}

const store = (identity: ScopedIdentity) => sessionState.set(STORAGE_KEYS.authScopedIdentity, JSON.stringify(identity));

const stamp = (identity: Identity, epoch: SessionEpoch) =>
  Object.fromEntries(Object.entries(identity).map(([name, value]) => [name, { value, epoch }]));

/** Older versions kept the account beside its tokens, without an epoch. */
function adoptOldIdentity(): void {
  if (sessionState.get(STORAGE_KEYS.authScopedIdentityMigrated) === "1") return;
  sessionState.set(STORAGE_KEYS.authScopedIdentityMigrated, "1");
  if (storage.contains(STORAGE_KEYS.authScopedIdentity)) return;
  const old = {
    userId: storedSession()["userId"],
    userInfo: storedSession()["userInfo"],
    pendingOwner: storage.getString(STORAGE_KEYS.agentCreatePendingOwnerSub),
  };
  const adopted = scopedIdentity({ version: 1, ...stamp(old as Identity, getSessionEpoch()) });
  if (adopted) store(adopted);
}
