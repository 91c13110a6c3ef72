import type { TownActionDefinition } from "./actions.ts";

/** One use of one action by one figure: walk there, do it, walk away, and let it rest. */
export interface TownActivitySession {
  id: string;
  residentId: string;
  actionId: string;
  /** "random" when the figure chose it itself, "work", or who asked for it. */
  source: string;
  resourceId?: string;
  phase: "reserved" | "approaching" | "performing" | "leaving" | "cooldown" | "completed" | "cancelled";
  createdAt: number;
  phaseStartedAt: number;
  performDurationMs: number;
  performingStartedAt?: number;
  performUntil?: number;
  cooldownUntil?: number;
  endedAt?: number;
  cancellationReason?: string;
}
export type TownActivitySessionEvent =
  | "begin-approach"
  | "arrived"
  | "finish-performance"
  | "left-resource"
  | "finish-cooldown"
  | { type: "cancel" | "cancel-and-leave"; reason: string };
export type TownActivitySessionTransition =
  | { ok: true; session: TownActivitySession }
  | { ok: false; reason: "terminal" | "invalid-transition" }
  | { ok: false; reason: "minimum-duration" | "cooldown-active"; possibleAt: number };

const { max, min, round } = Math;
export const unitDraw = (random: () => number): number => {
  const drawn = random();
  return Number.isFinite(drawn) ? min(1, max(0, drawn)) : 0;
};

export function sampledPerformDurationMs(
  { performDuration }: Pick<TownActionDefinition, "performDuration">,
  random: () => number,
): number {
  const { minimumMs, maximumMs } = performDuration;
  const least = Number.isFinite(minimumMs) ? max(0, minimumMs) : 0;
  const most = Number.isFinite(maximumMs) ? max(least, maximumMs) : least;
  return round(least + (most - least) * unitDraw(random));
}

export const createTownActivitySession = (
  id: string,
  residentId: string,
  action: TownActionDefinition,
  source: string,
  resourceId: string | undefined,
  now: number,
  random: () => number = Math.random,
): TownActivitySession => ({
  id,
  residentId,
  actionId: action.id,
  source,
  ...(resourceId === undefined ? {} : { resourceId }),
  phase: "reserved",
  createdAt: now,
  phaseStartedAt: now,
  performDurationMs: sampledPerformDurationMs(action, random),
});

export const performanceEnd = ({ performUntil, phaseStartedAt, performDurationMs }: TownActivitySession): number =>
  performUntil ?? phaseStartedAt + performDurationMs;

export function transitionTownActivitySession(
  session: TownActivitySession,
  event: TownActivitySessionEvent,
  { cooldownMs }: Pick<TownActionDefinition, "cooldownMs">,
  now: number,
): TownActivitySessionTransition {
  const { phase, performDurationMs, cancellationReason, cooldownUntil } = session;
  const to = (next: TownActivitySession["phase"], more: Partial<TownActivitySession> = {}) =>
    ({ ok: true, session: { ...session, ...more, phase: next, phaseStartedAt: now } }) as const;
  const invalid = { ok: false, reason: "invalid-transition" } as const;
  if (phase === "completed" || phase === "cancelled") return { ok: false, reason: "terminal" };
  if (typeof event === "object") {
    return event.type === "cancel"
      ? to("cancelled", { endedAt: now, cancellationReason: event.reason })
      : to("leaving", { cancellationReason: event.reason });
  }
  switch (event) {
    case "begin-approach":
      return phase === "reserved" ? to("approaching") : invalid;
    case "arrived":
      return phase === "approaching" || phase === "reserved"
        ? to("performing", { performingStartedAt: now, performUntil: now + performDurationMs })
        : invalid;
    case "finish-performance": {
      if (phase !== "performing") return invalid;
      const end = performanceEnd(session);
      return now >= end ? to("leaving") : { ok: false, reason: "minimum-duration", possibleAt: end };
    }
    case "left-resource":
      if (phase !== "leaving") return invalid;
      if (cancellationReason !== undefined) return to("cancelled", { endedAt: now });
      return cooldownMs > 0 ? to("cooldown", { cooldownUntil: now + cooldownMs }) : to("completed", { endedAt: now });
    case "finish-cooldown":
      if (phase !== "cooldown") return invalid;
      return cooldownUntil === undefined || now >= cooldownUntil
        ? to("completed", { endedAt: now })
        : { ok: false, reason: "cooldown-active", possibleAt: cooldownUntil };
  }
}
