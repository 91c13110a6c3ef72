import { isRecord } from "#shared/readers.ts";
import { trackSiteEvent } from "#src/services/tracking/index.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";

const SESSION_TTL_MS = 7 * 86_400_000;
const CREATED_STATES = new Set(["running", "stopped"]);

/** Conversations in which an app was begun here, with their times. */
export function loadSessions(now: number): Record<string, number> {
  let stored: unknown;
  try {
    stored = storage.getObject(STORAGE_KEYS.appCreationSessions);
  } catch {
    return {};
  }
  if (!isRecord(stored)) return {};
  const fresh = Object.entries(stored).filter(
    ([, begun]) => typeof begun === "number" && Number.isFinite(begun) && now - begun <= SESSION_TTL_MS,
  );
  return Object.fromEntries(fresh) as Record<string, number>;
}
const saveSessions = (sessions: Record<string, number>) => storage.keep(STORAGE_KEYS.appCreationSessions, sessions);

export const rememberCreation = (sessionId: string, now = Date.now()): void =>
  void saveSessions({ ...loadSessions(now), [sessionId]: now });

/** Tells once that a conversation has led to an app. */
export function reportSiteCreateSuccess(sessionId: string, app: { state: string }, now = Date.now()): boolean {
  if (!sessionId || !CREATED_STATES.has(app.state)) return false;
  const { [sessionId]: begun, ...others } = loadSessions(now);
  if (begun === undefined) return false;
  saveSessions(others);
  trackSiteEvent("tolv_site_success", { method: "conversation" });
  return true;
}
