import { sessionPartId } from "./agent-session.ts";
import {
  constant,
  either,
  filledText,
  finite,
  isRecord,
  optional,
  type ReadBy,
  type Reader,
  record,
} from "./readers.ts";
import { shownText } from "./notifications/texts.ts";

/** Of running and of recent conversations. */
export const TRAY_LIST_LIMIT = 20;
const TITLE_LIMIT = 60;
const AGENT_NAME_LIMIT = 30;

export type TraySession = {
  agentId: string;
  sessionId: string;
  title: string;
  agentName: string;
  updatedAt: number;
  status: "running" | "recent";
};

/** What the workspace tells the menus of the system. */
export type DesktopTraySnapshot = {
  locale: string;
  signedIn: boolean;
  running: TraySession[];
  recent: TraySession[];
  /** The page carries out the commands of the application menu now. */
  applicationMenuReady: boolean;
};

export const emptyTraySnapshot = (locale = "en"): DesktopTraySnapshot => ({
  locale,
  signedIn: false,
  running: [],
  recent: [],
  applicationMenuReady: false,
});

/** Equal session ids of two agents are two conversations. */
export const traySessionKey = ({ agentId, sessionId }: Pick<TraySession, "agentId" | "sessionId">): string =>
  `${agentId}\0${sessionId}`;

const menuText = (value: unknown, limit: number, fallback: string): string => shownText(limit)(value) ?? fallback;

function readSession(value: unknown, status: TraySession["status"]): TraySession | undefined {
  if (!isRecord(value)) return undefined;
  const agentId = sessionPartId(value["agentId"]);
  const sessionId = sessionPartId(value["sessionId"]);
  if (!agentId || !sessionId) return undefined;
  return {
    agentId,
    sessionId,
    title: menuText(value["title"], TITLE_LIMIT, "新任务"),
    agentName: menuText(value["agentName"], AGENT_NAME_LIMIT, "Agent"),
    updatedAt: Math.max(0, finite(value["updatedAt"]) ?? 0),
    status,
  };
}

function readSessions(value: unknown, status: TraySession["status"], taken = new Set<string>()): TraySession[] {
  const sessions = new Map<string, TraySession>();
  for (const item of Array.isArray(value) ? value.slice(0, 2 * TRAY_LIST_LIMIT) : []) {
    if (sessions.size === TRAY_LIST_LIMIT) break;
    const session = readSession(item, status);
    const key = session && traySessionKey(session);
    if (key && !taken.has(key) && !sessions.has(key)) sessions.set(key, session);
  }
  return [...sessions.values()];
}

/** Menus are built from this, so whatever a page sends becomes something that can be shown. */
export const readTraySnapshot: Reader<DesktopTraySnapshot> = (value) => {
  if (!isRecord(value)) return emptyTraySnapshot();
  const locale = typeof value["locale"] === "string" && value["locale"].length <= 64 ? value["locale"] : "en";
  if (value["signedIn"] !== true) return emptyTraySnapshot(locale);
  const running = readSessions(value["running"], "running");
  return {
    locale,
    signedIn: true,
    running,
    recent: readSessions(value["recent"], "recent", new Set(running.map(traySessionKey))),
    applicationMenuReady: value["applicationMenuReady"] === true,
  };
};

/** What the system's menus and notifications ask the workspace to show. */
export const trayOpenRequest = either(
  record({
    action: constant("session"),
    agentId: sessionPartId,
    sessionId: sessionPartId,
    deviceSn: optional(filledText(64)),
    /** The turn that is meant, where it isn't the whole conversation. */
    turnId: optional(sessionPartId),
    notificationId: optional(filledText(512)),
  }),
  either(record({ action: constant("more") }), record({ action: constant("new-task") })),
);
export type TrayOpenRequest = ReadBy<typeof trayOpenRequest>;
