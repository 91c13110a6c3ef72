import type { MeetingRecordingPresence } from "#shared/meeting-recording.ts";
import { isMeetingRecordingPresenceActive } from "#shared/meeting-recording.ts";

const PERIOD_MS = 1000;
type Phase = MeetingRecordingPresence["phase"];
type Clock = { now: () => number; after: (ms: number, work: () => void) => () => void };

const clockOfPage: Clock = {
  now: () => Date.now(),
  after: (ms, work) => {
    const timer = setTimeout(work, ms);
    return () => clearTimeout(timer);
  },
};

/** Tells the host how the recording is: each change at once, and the time no more than once a second. */
export function createMeetingRecordingPresenceReporter(
  send: (presence: Required<MeetingRecordingPresence>) => void,
  clock = clockOfPage,
) {
  let last: Required<MeetingRecordingPresence> | undefined;
  let sentAt = 0;
  let pending: Required<MeetingRecordingPresence> | undefined;
  let cancel: (() => void) | undefined;
  const dispose = () => {
    cancel?.();
    cancel = undefined;
    pending = undefined;
  };
  const sendNow = (presence: Required<MeetingRecordingPresence>) => {
    dispose();
    last = presence;
    sentAt = clock.now();
    send(presence);
  };
  return {
    report(phase: Phase, elapsedMs: number, failed = false): void {
      const pauseFailed = phase === "recording" && failed;
      const elapsed = Math.max(0, Math.floor(elapsedMs));
      const presence = { phase, elapsedMs: elapsed, paused: phase === "paused", pauseFailed };
      if (last?.phase !== phase || last.pauseFailed !== pauseFailed) return sendNow(presence);
      if (!isMeetingRecordingPresenceActive(phase)) return;
      const wait = sentAt + PERIOD_MS - clock.now();
      if (wait <= 0) return sendNow(presence);
      pending = presence;
      cancel ??= clock.after(wait, () => pending && sendNow(pending));
    },
    dispose,
  };
}
