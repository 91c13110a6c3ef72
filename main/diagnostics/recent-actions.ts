import { safeOperationalDetails, type SafeDetails } from "#shared/diagnostics/operational-failure.ts";

const MOST_KEPT = 32;
const MOST_TOLD = 8;

type Action = { name: string; time: number; data: SafeDetails };
const actions: Action[] = [];

/** Remembers something that the application has just done; the next report tells the last of it. */
export function recordMainDiagnosticAction(name: string, data?: object): void {
  actions.push({ name, time: Date.now(), data: safeOperationalDetails(data) });
  if (actions.length > MOST_KEPT) actions.shift();
}

export function recentActions(now = Date.now()): SafeDetails {
  const told: SafeDetails = { count: actions.length };
  for (const [at, { name, time, data }] of actions.slice(-MOST_TOLD).entries()) {
    told[`action_${at}`] = name;
    told[`action_${at}_age_ms`] = Math.max(0, now - time);
    for (const [key, value] of Object.entries(data)) told[`action_${at}_${key}`] = value;
  }
  return told;
}
