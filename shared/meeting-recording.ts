/** A recording as the host's menus show it. */
export type MeetingRecordingPresence = {
  phase: "idle" | "starting" | "recording" | "paused" | "finishing" | "error";
  elapsedMs: number;
};
type Phase = MeetingRecordingPresence["phase"];

export const isMeetingRecordingPresenceActive = (phase: Phase): boolean => phase !== "idle" && phase !== "error";
/** The recording is being saved and can be neither paused nor finished. */
export const isMeetingRecordingPresenceBusy = (phase: Phase): boolean => phase === "finishing";

/** HH:MM:SS; long recordings have more than 24 hours. */
export function formatMeetingRecordingPresenceDuration(ms: number): string {
  const seconds = Math.floor(Math.max(0, ms) / 1000);
  return [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60]
    .map((part) => String(part).padStart(2, "0"))
    .join(":");
}
