import { isRecord, oneOf } from "./readers.ts";

const PHASES = ["idle", "starting", "recording", "paused", "finishing", "error"] as const;
/** A week; nothing that goes on for longer is a time that was recorded. */
const MAX_PRESENCE_ELAPSED_MS = 7 * 24 * 3600_000;
const LEVELS = 5;

/** A recording as the host's menus and the small window show it. */
export type MeetingRecordingPresence = {
  phase: (typeof PHASES)[number];
  elapsedMs: number;
  paused?: boolean;
  /** The user wanted a pause and it goes on. */
  pauseFailed?: boolean;
};
type Phase = MeetingRecordingPresence["phase"];
const readPhase = oneOf(...PHASES);

/** While the user is still asked for the microphone, nothing is recorded. */
export const isMeetingRecordingPresenceActive = (phase: Phase): phase is "recording" | "paused" | "finishing" =>
  phase === "recording" || phase === "paused" || phase === "finishing";
/** The recording is being saved and can be neither paused nor finished. */
export const isMeetingRecordingPresenceBusy = (phase: Phase): boolean => phase === "finishing";

export function recordingPresence(report: unknown): Required<MeetingRecordingPresence> | undefined {
  if (!isRecord(report)) return undefined;
  const phase = readPhase(report["phase"]);
  const elapsed = report["elapsedMs"];
  if (!phase || typeof elapsed !== "number" || !(elapsed >= 0 && elapsed <= MAX_PRESENCE_ELAPSED_MS)) return undefined;
  return {
    phase,
    elapsedMs: Math.floor(elapsed),
    paused: phase === "paused" || report["paused"] === true,
    pauseFailed: phase === "recording" && report["pauseFailed"] === true,
  };
}

/** How loud it is in five ranges, each from 0 to 1. */
export function recordingLevels(levels: unknown): number[] | undefined {
  if (!Array.isArray(levels) || levels.length !== LEVELS || !levels.every(Number.isFinite)) return undefined;
  return (levels as number[]).map((level) => Math.min(1, Math.max(0, level)));
}

const parts = (ms: number): string[] => {
  const seconds = Math.floor(Math.max(0, ms) / 1000);
  return [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60].map((part) =>
    String(part).padStart(2, "0"),
  );
};

/** HH:MM:SS; long recordings have more than 24 hours. */
export const formatMeetingRecordingPresenceDuration = (ms: number): string => parts(ms).join(":");

/** The same without hours until there are some. */
export const formatMeetingRecordingToolbarDuration = (ms: number): string =>
  parts(ms)
    .slice(ms < 3600_000 ? 1 : 0)
    .join(":");
