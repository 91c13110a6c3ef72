import { flag, isRecord, optional, or, record, text, wordOf, type ReadBy, type Reader } from "#shared/readers.ts";
import { call, domain, path } from "../device-call.ts";
import { amount, isTrue } from "./readers.ts";

const LIST_MS = 15_000;
const WRITE_MS = 15_000;

const trimmed: Reader<string> = (value) => (typeof value === "string" ? value.trim() : "");
const filled: Reader<string> = (value) => trimmed(value) || undefined;

const storeApp = record({
  asset_id: filled,
  release_id: trimmed,
  slug: filled,
  version: trimmed,
  customized: optional(flag),
});
export type InstalledStoreApp = ReadBy<typeof storeApp>;

const failureCode = wordOf(
  "download_failed",
  "download_expired",
  "hash_mismatch",
  "disk_full",
  "import_failed",
  // Updates that the device doesn't make.
  "customized",
  "app_busy",
  "migration_running",
  "release_changed",
);
const attempt = record({
  attempt_id: filled,
  asset_id: filled,
  release_id: trimmed,
  slug: trimmed,
  operation: (value): "install" | "update" => (trimmed(value)?.toLowerCase() === "update" ? "update" : "install"),
  status: or(wordOf("pending", "running", "succeeded", "failed", "cancelled"), "unknown"),
  stage: or(wordOf("queued", "downloading", "verifying", "importing", "starting", "done"), "unknown"),
  bytes_done: amount,
  bytes_total: amount,
  started_at: trimmed,
  updated_at: trimmed,
  error_code: (value) => (trimmed(value) ? failureCode(trimmed(value)) : ""),
  error_message: trimmed,
});
export type StoreAppInstallAttempt = ReadBy<typeof attempt>;

const nativeApp = record({
  id: filled,
  installed: isTrue,
  installed_at: trimmed,
  pinned: isTrue,
  pinned_at: trimmed,
  display_name: trimmed,
  description: trimmed,
  icon_emoji: trimmed,
  icon_image: or(text(16_000_000), ""),
});
/** An app whose screens are part of this application; the device keeps only what the user made of it. */
export type NativeApp = ReadBy<typeof nativeApp>;
const EDITED = ["display_name", "description", "icon_emoji", "icon_image"] as const;
export type NativeAppChanges = { [Field in (typeof EDITED)[number]]?: string };

const unexpected = (path: string) => `unexpected ${path} response shape`;

/** The rows of a page, each once. An answer that isn't a page must not read as an empty one. */
function items<T extends object>(row: Reader<T>, key: keyof T): Reader<T[]> {
  return (answer) => {
    const rows = isRecord(answer) && "items" in answer ? (answer["items"] ?? []) : undefined;
    if (!Array.isArray(rows)) return undefined;
    const byKey = new Map<unknown, T>();
    for (const value of rows) {
      const read = row(value);
      if (read !== undefined && !byKey.has(read[key])) byKey.set(read[key], read);
    }
    return [...byKey.values()];
  };
}
const listed = <T extends object>(address: string, row: Reader<T>, key: keyof T) =>
  call("GET", address, { timeoutMs: LIST_MS, reads: items(row, key), unreadable: unexpected(address) });

const NATIVE = "/api/v1/native-apps";
const written = (method: "POST" | "PATCH" | "PUT" | "DELETE", id: string, step = "", body?: unknown) => {
  const address = NATIVE + path`/${id}` + step;
  return call(method, address, {
    body,
    timeoutMs: WRITE_MS,
    reads: (answer) => (nativeApp(answer)?.id === id ? nativeApp(answer) : undefined),
    unreadable: unexpected(address),
  });
};

/** Apps from the store, and those that are part of this application. */
export const createInstalledAppsDomain = domain({
  listInstalledStoreQapps: () => listed("/api/v1/store/qapps/installed", storeApp, "asset_id"),
  listStoreQappInstalls: () => listed("/api/v1/store/qapps/installs", attempt, "attempt_id"),
  listNativeApps: () => listed(NATIVE, nativeApp, "id"),
  installNativeApp: (id: string) => written("POST", id, "/install"),
  uninstallNativeApp: (id: string) => written("POST", id, "/uninstall"),
  /** The empty text brings the default back. */
  updateNativeApp: (id: string, changes: NativeAppChanges) => {
    const body = EDITED.flatMap((field) => (typeof changes[field] === "string" ? [[field, changes[field]]] : []));
    if (!body.length) throw new Error("updateNativeApp: nothing to update");
    return written("PATCH", id, "", Object.fromEntries(body));
  },
  setNativeAppPinned: (id: string, pinned: boolean) => written(pinned ? "PUT" : "DELETE", id, "/pin"),
});
