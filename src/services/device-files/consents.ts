import { snKey } from "#shared/device-serial.ts";
import { finite, isRecord } from "#shared/readers.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { isStableFingerprintValue, type MediaFingerprint, sameMediaFingerprint } from "./disks.ts";
import type { Consents, TreeRoot } from "./roots.ts";

/** A disk that the user has opened once, and may find open again. */
export type ExternalConsentRecord = { fingerprint: string; grantedAt: number };
type Records = ReadonlyMap<string, ExternalConsentRecord>;

const externalConsentKey = (deviceSn: string) => `${STORAGE_KEYS.externalDiskConsents}:${snKey(deviceSn)}`;

/** By device and path of the disk. Never stored. */
const ofSession = new Map<string, Map<string, MediaFingerprint>>();

export function readExternalConsents(deviceSn: string): Records {
  const records = new Map<string, ExternalConsentRecord>();
  if (typeof window === "undefined") return records;
  try {
    const key = externalConsentKey(deviceSn);
    const stored = storage.readObject(key);
    if (stored.kind === "corrupt") storage.delete(key);
    if (stored.kind !== "ok" || !isRecord(stored.value)) return records;
    for (const [path, row] of Object.entries(stored.value))
      if (path && isRecord(row) && isStableFingerprintValue(row["fingerprint"]))
        records.set(path, { fingerprint: row["fingerprint"], grantedAt: finite(row["grantedAt"]) ?? 0 });
    return records;
  } catch (error) {
    console.warn("[context-library] the opened disks can't be read:", error);
    return new Map();
  }
}

export function hasExternalConsent(
  deviceSn: string,
  records: Records,
  { path, fingerprint }: { path: string; fingerprint: MediaFingerprint },
): boolean {
  if (fingerprint.stable && records.get(path)?.fingerprint === fingerprint.value) return true;
  const held = ofSession.get(snKey(deviceSn))?.get(path);
  return held !== undefined && sameMediaFingerprint(held, fingerprint);
}

export function resolveExternalConsents(deviceSn: string, records: Records, roots: readonly TreeRoot[]): Consents {
  const open = roots.filter(
    ({ consentRequired, path, mediaFingerprint: fingerprint }) =>
      consentRequired && fingerprint && hasExternalConsent(deviceSn, records, { path, fingerprint }),
  );
  return Object.fromEntries(open.map(({ path }) => [path, true as const]));
}

type OpenedDisk = { deviceSn: string; path: string; fingerprint: MediaFingerprint };

/** The user has opened this disk, and it was really this one. */
export function openExternalMediaSession({ deviceSn, path, fingerprint }: OpenedDisk): void {
  const session = ofSession.get(snKey(deviceSn)) ?? new Map<string, MediaFingerprint>();
  ofSession.set(snKey(deviceSn), session.set(path, fingerprint));
  if (!fingerprint.stable) return;
  const records = new Map(readExternalConsents(deviceSn));
  records.set(path, { fingerprint: fingerprint.value, grantedAt: Date.now() });
  storage.keep(externalConsentKey(deviceSn), Object.fromEntries(records));
}

export const revokeExternalSessionConsent = (deviceSn: string, path: string): void =>
  void ofSession.get(snKey(deviceSn))?.delete(path);

export const revokeExternalSessionConsents = (deviceSn: string): void => void ofSession.delete(snKey(deviceSn));
