import type { AgentId, AutoBackupSourceEntry, ImportConsent } from "#shared/agent-context.ts";
import { filledText, finite, isRecord } from "#shared/readers.ts";

/** What this installation remembers of coding agents beside its imports. Damage costs only the fields that have it. */
export type AutoBackup = {
  enabled: boolean;
  syncConfigured: boolean;
  agentEnabled: Record<AgentId, boolean>;
  sources: AutoBackupSourceEntry[];
};
export type LanTrustGrant = { grantedAt: number; lanIp: string | null };
export type DesktopStateFile = {
  version: 1;
  installationId: string;
  consent: ImportConsent;
  /** By the device's address and serial number, with a line feed between them. */
  lanTrust: Record<string, LanTrustGrant>;
  autoBackup: AutoBackup;
};

const MOST_SOURCES = 256;
const id = filledText(256);
const objectOf = (raw: unknown): Record<string, unknown> => (isRecord(raw) ? raw : {});
const pastTime = (raw: unknown): number | null => {
  const read = finite(raw);
  return read !== undefined && read >= 0 ? read : null;
};

export function decodeAutoBackupSource(raw: unknown): AutoBackupSourceEntry | undefined {
  const entry = objectOf(raw);
  const sourceId = id(entry["sourceId"]);
  const deviceSn = id(entry["deviceSn"]);
  if (sourceId === undefined || deviceSn === undefined) return undefined;
  const pendingImportId = id(entry["pendingImportId"]) ?? null;
  const removedAt = pastTime(entry["removedAt"]);
  const ownerSub = pendingImportId === null ? undefined : filledText(255)(entry["ownerSub"]);
  return {
    sourceId,
    deviceSn,
    lastAttemptAt: pastTime(entry["lastAttemptAt"]),
    lastBackupAt: pastTime(entry["lastBackupAt"]),
    consecutiveFailures: Math.min(1000, Math.max(0, Math.floor(finite(entry["consecutiveFailures"]) ?? 0))),
    pendingImportId,
    ...(removedAt !== null && { removedAt }),
    ...(ownerSub !== undefined && { ownerSub }),
  };
}

export function decodeAutoBackup(raw: unknown): AutoBackup {
  const { enabled, syncConfigured, agentEnabled, sources } = objectOf(raw);
  const agents = objectOf(agentEnabled);
  const entries = (Array.isArray(sources) ? sources : []).map(decodeAutoBackupSource);
  return {
    enabled: enabled === true,
    syncConfigured: syncConfigured === true,
    agentEnabled: { codex: agents["codex"] !== false, claude_code: agents["claude_code"] !== false },
    // The newest stand last.
    sources: entries.filter((entry) => entry !== undefined).slice(-MOST_SOURCES),
  };
}

export function decodeLanTrust(raw: unknown): Record<string, LanTrustGrant> {
  const grants: [string, LanTrustGrant][] = [];
  for (const [key, value] of Object.entries(objectOf(raw))) {
    const { grantedAt, lanIp } = objectOf(value);
    const time = finite(grantedAt);
    if (key.includes("\n") && time !== undefined)
      grants.push([key, { grantedAt: time, lanIp: typeof lanIp === "string" && lanIp ? lanIp : null }]);
  }
  return Object.fromEntries(grants);
}

/** Undefined when nobody can tell which installation it belongs to. */
export function decodeState(raw: unknown): DesktopStateFile | undefined {
  const { installationId, consent, lanTrust, autoBackup } = objectOf(raw);
  if (typeof installationId !== "string" || !/^[0-9a-f-]{36}$/i.test(installationId)) return undefined;
  const { status, updatedAt } = objectOf(consent);
  return {
    version: 1,
    installationId,
    consent: { status: status === "granted" ? status : "unknown", updatedAt: finite(updatedAt) ?? null },
    lanTrust: decodeLanTrust(lanTrust),
    autoBackup: decodeAutoBackup(autoBackup),
  };
}
