import {
  AGENT_CONTEXT_AGENT_IDS,
  type AgentId,
  type AutoBackupSourceEntry,
  type ImportConsent,
} from "#shared/agent-context.ts";
import { filledText, finite, isRecord } from "#shared/readers.ts";

/** What this installation remembers of coding agents beside its imports. Damage costs only the fields that have it. */
export type AutoBackup = {
  enabled: boolean;
  syncConfigured: boolean;
  agentEnabled: Record<AgentId, boolean>;
  sources: AutoBackupSourceEntry[];
};
/** What one account has agreed to on this computer. */
export type Agreed = Pick<AutoBackup, "enabled" | "syncConfigured"> & {
  consent: ImportConsent;
  connected: Partial<Record<AgentId, boolean>>;
};
export type LanTrustGrant = { grantedAt: number; lanIp: string | null };
export type DesktopStateFile = {
  version: 1;
  installationId: string;
  consent: ImportConsent;
  /** By the device's address and serial number, with a line feed between them. */
  lanTrust: Record<string, LanTrustGrant>;
  autoBackup: AutoBackup;
  /** Who has agreed to that, and what others had agreed to when they left. */
  owner?: string;
  resting: Record<string, Agreed>;
};

const MOST_SOURCES = 256;
const MOST_RESTING = 64;
const id = filledText(256);
const objectOf = (raw: unknown): Record<string, unknown> => (isRecord(raw) ? raw : {});
export const forAgents = <T>(value: (agent: AgentId) => T) =>
  Object.fromEntries(AGENT_CONTEXT_AGENT_IDS.map((agent) => [agent, value(agent)])) as Record<AgentId, T>;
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
    agentEnabled: forAgents((agent) => agents[agent] !== false),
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

function decodeConsent(raw: unknown): ImportConsent {
  const { status, updatedAt } = objectOf(raw);
  return { status: status === "granted" ? status : "unknown", updatedAt: finite(updatedAt) ?? null };
}

function decodeAgreed(raw: unknown): Agreed {
  const { consent, enabled, syncConfigured, connected } = objectOf(raw);
  const agents = objectOf(connected);
  return {
    consent: decodeConsent(consent),
    enabled: enabled === true,
    syncConfigured: syncConfigured === true,
    connected: forAgents((agent) => agents[agent] === true),
  };
}

/** Undefined when nobody can tell which installation it belongs to. */
export function decodeState(raw: unknown): DesktopStateFile | undefined {
  const { installationId, consent, lanTrust, autoBackup, owner, resting } = objectOf(raw);
  if (typeof installationId !== "string" || !/^[0-9a-f-]{36}$/i.test(installationId)) return undefined;
  const others = Object.entries(objectOf(resting)).slice(-MOST_RESTING);
  return {
    version: 1,
    installationId,
    consent: decodeConsent(consent),
    lanTrust: decodeLanTrust(lanTrust),
    autoBackup: decodeAutoBackup(autoBackup),
    ...(typeof owner === "string" && { owner }),
    resting: Object.fromEntries(others.map(([of, agreed]) => [of, decodeAgreed(agreed)])),
  };
}
