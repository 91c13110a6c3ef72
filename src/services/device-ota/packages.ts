import { finite, isRecord, text } from "#shared/readers.ts";
import { otaRequest, type OtaSource } from "./ota-request.ts";

/** Words by language, such as "zh_cn". */
export type LocalizedTextMap = Readonly<Record<string, string>>;
type Wire = Record<string, unknown>;

const textOf = (value: unknown): string => text(8192)(value) ?? "";
const lower = (value: unknown): string => textOf(value).trim().toLowerCase();
const countOf = (value: unknown): number => Math.max(0, finite(value) ?? 0);
const rows = <T>(value: unknown, read: (row: Wire) => T | undefined): T[] =>
  Array.isArray(value) ? value.flatMap((row) => (isRecord(row) ? (read(row) ?? []) : [])) : [];

export function localized(value: unknown): LocalizedTextMap {
  const entries = isRecord(value) ? Object.entries(value) : [];
  return Object.fromEntries(
    entries.flatMap(([key, words]) => {
      const name = key.trim().replaceAll("-", "_").toLowerCase();
      return name && textOf(words) ? [[name, textOf(words)]] : [];
    }),
  );
}

/** Under which names the words for a language may stand, the best first. */
export function localeCandidates(language: string): string[] {
  const own = language.replaceAll("-", "_").toLowerCase();
  const [base = ""] = own.split("_");
  const chinese = base === "zh" ? [/tw|hk|hant/.test(own) ? "zh_tw" : "zh_cn"] : [];
  const all = [own, ...chinese, base, ...(base === "en" ? ["en_us"] : []), "en_us", "en", "zh_cn", "zh_tw"];
  return [...new Set(all.filter(Boolean))];
}

export const wordsIn = (texts: LocalizedTextMap, language: string): string =>
  localeCandidates(language).flatMap((key) => texts[key] ?? [])[0] ?? Object.values(texts)[0] ?? "";

export type AIModelUpdate = {
  operationId: string;
  state: string;
  targetModelIds: readonly string[];
  startedAt: number;
  updatedAt: number;
  revision: number;
  busy: boolean;
  percent: number | null;
};
export type AIModelRecord = {
  id: string;
  name: LocalizedTextMap;
  releaseNotes: LocalizedTextMap;
  version: string;
  currentVersion: string;
  size: number;
  downloadedBytes: number;
  totalBytes: number;
  status: string;
  removed: boolean;
  canDownload: boolean;
  canInstall: boolean;
  reason: string;
};
export type AIModelSnapshot = {
  /** Null where each model says so for itself. */
  updateAvailable: boolean | null;
  version: string;
  /** Of all models together; empty where each has its own. */
  currentVersion: string;
  releaseNotes: LocalizedTextMap;
  update: AIModelUpdate;
  models: readonly AIModelRecord[];
};

/** The answer breaks the rules of the whole; single odd fields don't. */
export class AIModelProtocolError extends Error {
  override readonly name = "AIModelProtocolError";
}

export function normalizeUpdate(value: unknown): AIModelUpdate {
  const wire = isRecord(value) ? value : {};
  const ids = Array.isArray(wire["target_model_ids"]) ? wire["target_model_ids"].map(textOf).filter(Boolean) : [];
  const percent = wire["percent"];
  const isShare = Number.isInteger(percent) && (percent as number) >= 0 && (percent as number) <= 100;
  return {
    operationId: textOf(wire["operation_id"]),
    state: lower(wire["state"]) || "idle",
    targetModelIds: [...new Set(ids)],
    startedAt: countOf(wire["started_at"]),
    updatedAt: countOf(wire["updated_at"]),
    revision: Math.trunc(countOf(wire["revision"])),
    busy: wire["busy"] === true,
    percent: isShare ? (percent as number) : null,
  };
}

const model = (wire: Wire): AIModelRecord | undefined =>
  textOf(wire["id"])
    ? {
        id: textOf(wire["id"]),
        name: localized(wire["name"]),
        releaseNotes: localized(wire["release_notes"]),
        version: textOf(wire["version"]),
        currentVersion: textOf(wire["current_version"]),
        size: countOf(wire["size"]),
        downloadedBytes: countOf(wire["downloaded_bytes"]),
        totalBytes: countOf(wire["total_bytes"]),
        status: lower(wire["status"]),
        removed: wire["removed"] === true,
        canDownload: wire["can_download"] === true,
        canInstall: wire["can_install"] === true,
        reason: textOf(wire["reason"]),
      }
    : undefined;

/** Reads both forms of the answer: the whole catalogue as one version, or its models one by one. */
export function normalizeAIModelSnapshot(value: unknown): AIModelSnapshot {
  if (!isRecord(value)) throw new AIModelProtocolError("root must be an object");
  const { current_version, latest_version, update_available, update, models, app_version } = value;
  const isSummary =
    typeof current_version === "string" && typeof latest_version === "string" && typeof update_available === "boolean";
  if (!isSummary && !Array.isArray(models)) throw new AIModelProtocolError("models must be an array");
  const read = normalizeUpdate(update);
  const isWhole =
    isRecord(update) &&
    typeof update["state"] === "string" &&
    typeof update["busy"] === "boolean" &&
    read.percent !== null;
  if (isSummary && !isWhole)
    throw new AIModelProtocolError("summary update must contain a valid state, busy flag and percent");
  return {
    updateAvailable: isSummary ? update_available : null,
    version: textOf(isSummary ? latest_version : app_version),
    currentVersion: isSummary ? textOf(current_version) : "",
    releaseNotes: localized(value["release_notes"]),
    update: read,
    models: rows(models, model),
  };
}

const hasEnded = ({ state }: AIModelUpdate) => state === "completed" || state === "failed";

/** Whether an answer may take the place of the one that is known, so that an overtaken one never turns progress back. */
export function shouldAcceptAIModelUpdateSnapshot(current: AIModelUpdate, incoming: AIModelUpdate): boolean {
  if (!current.operationId) return true;
  const [later, newer] = [incoming.updatedAt - current.updatedAt, incoming.revision - current.revision];
  if (!incoming.operationId) {
    if (incoming.state !== "idle" || later < 0) return false;
    if (newer < 0) return hasEnded(current) && later > 0;
    return later > 0 || newer > 0 || hasEnded(current);
  }
  if (incoming.operationId === current.operationId) return newer >= 0;
  return (incoming.startedAt - current.startedAt || later || newer) > 0;
}

export type ComponentRecord = {
  componentId: string;
  state: string;
  installedVersion: string;
  targetVersion: string;
  size: number;
  downloadedBytes: number;
  totalBytes: number;
  displayName: LocalizedTextMap;
  description: LocalizedTextMap;
  canInstall: boolean;
  canUpdate: boolean;
  canCancel: boolean;
  errorCode: string;
};
export type ComponentSnapshot = { stale: boolean; components: readonly ComponentRecord[] };

const component = (wire: Wire): ComponentRecord | undefined =>
  textOf(wire["component_id"])
    ? {
        componentId: textOf(wire["component_id"]),
        state: lower(wire["state"]) || "unknown",
        installedVersion: textOf(wire["installed_version"]),
        targetVersion: textOf(wire["target_version"]),
        size: countOf(wire["size"]),
        downloadedBytes: countOf(wire["downloaded_bytes"]),
        totalBytes: countOf(wire["total_bytes"]),
        displayName: localized(wire["display_name"]),
        description: localized(wire["description"]),
        canInstall: wire["can_install"] === true,
        canUpdate: wire["can_update"] === true,
        canCancel: wire["can_cancel"] === true,
        errorCode: lower(wire["error_code"]),
      }
    : undefined;

export function normalizeComponentSnapshot(value: unknown): ComponentSnapshot {
  if (!isRecord(value) || !Array.isArray(value["components"]))
    throw new Error("Invalid optional component response: components must be an array");
  return { stale: value["stale"] === true, components: rows(value["components"], component) };
}

const ERROR_KINDS = {
  storage: ["insufficient_storage", "storage_unavailable", "storage_check_failed"],
  memory: ["insufficient_ram", "ram_check_failed", "memory_check_failed"],
  busy: ["busy", "device_busy", "operation_in_progress"],
  integrity: ["checksum_mismatch", "package_identity_mismatch", "incompatible"],
} as const;
export type ComponentErrorKind = keyof typeof ERROR_KINDS | "generic";

export function componentErrorKind(errorCode: string): ComponentErrorKind {
  const code = errorCode.trim().toLowerCase();
  const found = Object.entries(ERROR_KINDS).find(([, codes]) => (codes as readonly string[]).includes(code));
  return (found?.[0] ?? "generic") as ComponentErrorKind;
}

/** "auto" looks anew, "cached" only asks for what the device knows. */
export type ReadMode = "auto" | "cached";

const v2 = { version: "v2" } as const;
export const checkAIModels = async (source: OtaSource, mode: ReadMode): Promise<AIModelSnapshot> =>
  normalizeAIModelSnapshot(await otaRequest(source, "POST", "/ai-models/check", { ...v2, body: { mode } }));
/** Without any id all that can be renewed is. */
export const startAIModelUpdate = async (source: OtaSource, ids: readonly string[]): Promise<AIModelSnapshot> =>
  normalizeAIModelSnapshot(
    await otaRequest(source, "POST", "/ai-models/updates", {
      ...v2,
      ...(ids.length > 0 && { body: { model_ids: ids } }),
    }),
  );
export const checkComponents = async (source: OtaSource, mode: ReadMode): Promise<ComponentSnapshot> =>
  normalizeComponentSnapshot(await otaRequest(source, "POST", "/components/check", { body: { mode } }));
const orderComponent = (path: string) => async (source: OtaSource, componentId: string) =>
  normalizeComponentSnapshot(await otaRequest(source, "POST", path, { body: { component_id: componentId } }));
export const startComponentUpdate = orderComponent("/components/updates");
export const cancelComponentUpdate = orderComponent("/components/updates/cancel");
