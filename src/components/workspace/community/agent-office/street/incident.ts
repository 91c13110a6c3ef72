import { CLIP_METRES_PER_SECOND } from "../domain/dimensions.ts";

/** A car knocks somebody over: nobody is hurt for long. Times in milliseconds, places in metres. */
export const OFFICE_TRAFFIC_INCIDENT_PHASE_DURATIONS_MS = {
  crossing: 1300,
  impact: 250,
  airborne: 700,
  landed: 1100,
  recovering: 1500,
  fleeing: 2000,
} as const;
export type IncidentPhase = keyof typeof OFFICE_TRAFFIC_INCIDENT_PHASE_DURATIONS_MS | "done";
const OFTEN = 0.25;
const SELDOM = 0.08;
export const INCIDENT_COOLDOWN_MS = 720_000;
const { max, min, PI, sin } = Math;
const clamped = (value: number) => max(0, min(1, value));

export function officeTrafficIncidentShouldStart({
  enabled,
  darkMode,
  nightOnly,
  lowFrequency,
  nowMs,
  lastTriggeredAtMs,
  randomUnit,
  cooldownMs = INCIDENT_COOLDOWN_MS,
}: {
  enabled: boolean;
  darkMode: boolean;
  nightOnly: boolean;
  lowFrequency: boolean;
  nowMs: number;
  lastTriggeredAtMs: number | null;
  randomUnit: number;
  cooldownMs?: number;
}): boolean {
  if (!enabled || (nightOnly && !darkMode)) return false;
  if (lastTriggeredAtMs !== null && nowMs - lastTriggeredAtMs < cooldownMs) return false;
  return clamped(randomUnit) < (lowFrequency ? SELDOM : OFTEN);
}

export function phaseTiming(elapsedMs: number): {
  phase: IncidentPhase;
  phaseElapsedMs: number;
  phaseProgress: number;
} {
  let left = max(0, elapsedMs);
  for (const [phase, duration] of Object.entries(OFFICE_TRAFFIC_INCIDENT_PHASE_DURATIONS_MS)) {
    if (left < duration)
      return { phase: phase as IncidentPhase, phaseElapsedMs: left, phaseProgress: clamped(left / duration) };
    left -= duration;
  }
  return { phase: "done", phaseElapsedMs: 0, phaseProgress: 1 };
}

export interface IncidentVehicleFrame {
  brakeIntensity: number;
  emote: string | null;
  /** Sideways. */
  shakeX: number;
  /** Along its way, from the point of the impact. */
  distance: number;
}
export function vehicleFrame(phase: IncidentPhase, p: number, elapsedSeconds: number): IncidentVehicleFrame {
  const shakeX = sin(elapsedSeconds * 58) * 0.08 * (1 - p);
  const frame = (distance: number, brakeIntensity = 0, emote: string | null = null, shake = 0) => ({
    distance,
    brakeIntensity,
    emote,
    shakeX: shake,
  });
  switch (phase) {
    case "crossing":
      return frame(-5.2 * (1 - p));
    case "impact":
      return frame(0, 1, "😰💥", shakeX);
    case "airborne":
      return frame(0.1 + 0.5 * p, 1 - 0.35 * p, "😰💥", shakeX);
    case "landed":
      return frame(0.6 + 0.25 * p, 0.62, "😨💦");
    case "recovering":
      return frame(0.85 + 1.6 * p, 0.52 * (1 - p), p < 0.72 ? "😰" : null);
    case "fleeing":
      return frame(2.45 + 8 * p, 0, p < 0.2 ? "😥" : null);
    case "done":
      return frame(10.45);
  }
}

export interface IncidentPedestrianFrame {
  /** Along the car's way, and from the pavement's side towards the middle of the road. */
  along: number;
  across: number;
  up: number;
  clip: "Walking" | "Struck" | "Thrown" | "Lying" | "Getting Up" | "Running";
  /** How far through a clip that is played once. */
  share?: number;
  /** How fast its clip plays. */
  rate?: number;
  /** Which way it looks: 0 into the road, 1 along the kerb, away from the car. */
  turned: number;
  emote: string | null;
}
export const INCIDENT_SECONDS =
  Object.values(OFFICE_TRAFFIC_INCIDENT_PHASE_DURATIONS_MS).reduce((sum, duration) => sum + duration, 0) / 1000;
/** From the middle of a car to whoever stands before its bumper. */
const BUMPER = 1.95;
/** It lands beside the car's way, so that the car can go on. */
const [THROWN_ALONG, THROWN_ASIDE] = [1.1, 1.75];
const FLEE = 4.8;
/** In this last part of getting up it turns away, on its feet. */
const TURNS_FROM = 0.6;
const smooth = (share: number) => share * share * (3 - 2 * share);
const seconds = (phase: "crossing" | "fleeing") => OFFICE_TRAFFIC_INCIDENT_PHASE_DURATIONS_MS[phase] / 1000;

export function pedestrianFrame(phase: IncidentPhase, p: number, crossingDistance: number): IncidentPedestrianFrame {
  const lying = { along: BUMPER + THROWN_ALONG, across: -THROWN_ASIDE, up: 0, turned: 0 };
  switch (phase) {
    case "crossing":
      return {
        along: BUMPER,
        across: -crossingDistance * (1 - p),
        up: 0,
        clip: "Walking",
        rate: crossingDistance / seconds(phase) / CLIP_METRES_PER_SECOND.Walking,
        turned: 0,
        emote: null,
      };
    case "impact":
      return { along: BUMPER, across: 0, up: 0, clip: "Struck", share: p, turned: 0, emote: "💥" };
    case "airborne":
      return {
        along: BUMPER + THROWN_ALONG * p,
        across: -THROWN_ASIDE * p,
        up: 0.7 * sin(PI * p),
        clip: "Thrown",
        share: p,
        turned: 0,
        emote: "😵",
      };
    case "landed":
      return { ...lying, clip: "Lying", emote: "😵‍💫" };
    case "recovering": {
      const turned = smooth(clamped((p - TURNS_FROM) / (1 - TURNS_FROM)));
      return { ...lying, clip: "Getting Up", share: p, turned, emote: "😣" };
    }
    case "fleeing":
    case "done": {
      // Along the kerb: beyond the pavement is a fence.
      return {
        along: BUMPER + THROWN_ALONG - FLEE * p,
        across: -THROWN_ASIDE,
        up: 0,
        clip: "Running",
        rate: FLEE / seconds("fleeing") / CLIP_METRES_PER_SECOND.Running,
        turned: 1,
        emote: "😤",
      };
    }
  }
}
