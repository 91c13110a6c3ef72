export type ClientLogLevel = "debug" | "info" | "warn" | "error";
export type ClientLogScope = { ownerId: string; deviceSn: string };

/** One line that waits to be written. */
export type LoggedLine = {
  scope: ClientLogScope;
  at: number;
  level: ClientLogLevel;
  category: string;
  event: string;
  data: Record<string, unknown>;
};

const MOST_WAITING = 200;

let scope: ClientLogScope | undefined;
let waiting: LoggedLine[] = [];
let onLine = (_isUrgent: boolean): void => {};

/** Whose log is written now, and which device it is about; nobody's without one. */
export function setClientLogScope(next: ClientLogScope | undefined): void {
  if (next?.ownerId !== scope?.ownerId || next?.deviceSn !== scope?.deviceSn) scope = next;
}

/** Whose log an entry belongs to that is written later. */
export const captureClientLogScope = (): ClientLogScope | undefined => scope;

/** Runs with each device request, so it only takes the line down. What belongs to an earlier scope is dropped. */
export function recordCapturedClientLog(
  captured: ClientLogScope | undefined,
  level: ClientLogLevel,
  category: string,
  event: string,
  data: Record<string, unknown>,
): void {
  if (!captured || captured !== scope) return;
  if (waiting.length === MOST_WAITING) waiting.shift();
  waiting.push({ scope: captured, at: Date.now(), level, category, event, data });
  // A failure may be followed by the page's end, and no line should be pushed out by later ones.
  onLine(level === "warn" || level === "error" || waiting.length > MOST_WAITING / 2);
}

/** Who writes the lines: hears of each, and whether it should be written soon, and takes them when there is time. */
export const followClientLog = (heard: (isUrgent: boolean) => void): void => void (onLine = heard);
export function takeLoggedLines(): LoggedLine[] {
  const taken = waiting;
  waiting = [];
  return taken;
}
