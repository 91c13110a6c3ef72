import { snKey } from "#shared/device-serial.ts";
import { isRecord } from "#shared/readers.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

const SORT_MODES = ["name", "size", "type", "created", "updated"] as const;

/** What the library looked like on a device when it was last open. */
export type ContextLibraryPreferences = {
  selectedPath: string | null;
  expandedPaths: readonly string[];
  viewMode: "list" | "grid";
  sortMode: (typeof SORT_MODES)[number];
  sortDirection: "asc" | "desc";
  /** Null until the user has opened or closed it. */
  chatOpen: boolean | null;
  treeOpen: boolean;
};

export const DEFAULT_CONTEXT_LIBRARY_PREFERENCES: ContextLibraryPreferences = {
  selectedPath: null,
  expandedPaths: [],
  viewMode: "list",
  sortMode: "name",
  sortDirection: "asc",
  chatOpen: null,
  treeOpen: true,
};

export const MOST_EXPANDED = 300;

export function normalizeExpanded(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  const paths = value.filter((path): path is string => typeof path === "string" && path !== "");
  return [...new Set(paths)].slice(0, MOST_EXPANDED);
}

export function normalizeContextLibraryPreferences(value: unknown): ContextLibraryPreferences {
  const kept = isRecord(value) ? value : {};
  const { sortMode, treeOpen } = DEFAULT_CONTEXT_LIBRARY_PREFERENCES;
  const flag = (name: string, fallback: boolean) => (typeof kept[name] === "boolean" ? kept[name] : fallback);
  return {
    selectedPath: typeof kept["selectedPath"] === "string" && kept["selectedPath"] ? kept["selectedPath"] : null,
    expandedPaths: normalizeExpanded(kept["expandedPaths"]),
    viewMode: kept["viewMode"] === "grid" ? "grid" : "list",
    sortMode: SORT_MODES.find((mode) => mode === kept["sortMode"]) ?? sortMode,
    sortDirection: kept["sortDirection"] === "asc" ? "asc" : "desc",
    chatOpen: typeof kept["chatOpen"] === "boolean" ? kept["chatOpen"] : null,
    treeOpen: flag("treeOpen", treeOpen),
  };
}

const contextLibraryPreferencesKey = (deviceSn: string) => `${STORAGE_KEYS.contextLibrary}:${snKey(deviceSn)}`;

export function readContextLibraryPreferences(deviceSn: string): ContextLibraryPreferences {
  if (typeof window === "undefined") return DEFAULT_CONTEXT_LIBRARY_PREFERENCES;
  try {
    const key = contextLibraryPreferencesKey(deviceSn);
    const stored = storage.readObject(key);
    if (stored.kind === "corrupt") storage.delete(key);
    return stored.kind === "ok"
      ? normalizeContextLibraryPreferences(stored.value)
      : DEFAULT_CONTEXT_LIBRARY_PREFERENCES;
  } catch {
    return DEFAULT_CONTEXT_LIBRARY_PREFERENCES;
  }
}

export const writeContextLibraryPreferences = (deviceSn: string, preferences: ContextLibraryPreferences): void =>
  void storage.keep(contextLibraryPreferencesKey(deviceSn), preferences);

/** Writes once for many changes that come close together. What else stands there by then stays. */
export function createContextLibraryPreferencesWriter(delayMs = 300) {
  let waiting: [deviceSn: string, preferences: Partial<ContextLibraryPreferences>] | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const cancel = () => {
    clearTimeout(timer);
    waiting = undefined;
  };
  const flush = () => {
    const last = waiting;
    cancel();
    if (last) writeContextLibraryPreferences(last[0], { ...readContextLibraryPreferences(last[0]), ...last[1] });
  };
  return {
    schedule(deviceSn: string, preferences: Partial<ContextLibraryPreferences>) {
      // What belongs to another device isn't lost to this one.
      if (waiting && waiting[0] !== deviceSn) flush();
      cancel();
      waiting = [deviceSn, preferences];
      timer = setTimeout(flush, delayMs);
    },
    flush,
    cancel,
  };
}
