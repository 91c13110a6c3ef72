import { snMatches } from "#shared/device-serial.ts";
import { beginRecordingTracking } from "#src/services/tracking/recordings.ts";
import { microphoneSettings } from "#src/services/page/microphone-settings.ts";
import { t } from "#src/i18n/meeting.ts";
import { type InputNotice, followMeetingAudioInputs } from "#src/services/meetings/capture/follow-inputs.ts";
import { analyseLevels } from "#src/services/meetings/capture/level-analysis.ts";
import { MeetingAudioCapture } from "#src/services/meetings/capture/meeting-audio.ts";
import { desktop } from "#src/utils/desktop.ts";
import { takeBackNotice, tellUser } from "#src/utils/notices.ts";
import { tellWaiting } from "#src/utils/tell-waiting.ts";
import { useShortcutDestinationGuideStore } from "../../destination-guides/index.ts";
import { longestPartMs, recordingScopeNow, syncRecordingContext, wayHome } from "./context.ts";
import { discardParts } from "./discard-parts.ts";
import { soundBegins, soundHeard, soundRests } from "./live-sound.ts";
import { isMicrophoneRefused, microphoneStartError } from "./microphone-start-error.ts";
import type { WriteTrouble } from "./piece-writer.ts";
import { type Recordings, RecordedPart } from "./recorded-part.ts";
import { INTERRUPTED_NOTICE, refreshRecordings, tellOfEnd, tellOfPause, tellOfWaiting } from "./recordings.ts";
import { sendAlong } from "./send-along.ts";
import { type MeetingRecorder, useMeetingRecorder as store } from "./state.ts";
import { tellOutside } from "./tell-outside.ts";
import { tellUnsaved, WRITE_NOTICE } from "./unwritten.ts";

const TICK_MS = 250;

const notices: Record<InputNotice, { kind: "info" | "warning"; text: () => string }> = {
  waiting: { kind: "warning", text: () => t("meeting:inputs.waiting") },
  found: { kind: "info", text: () => t("meeting:inputs.found") },
  switched: { kind: "info", text: () => t("meeting:inputs.switched") },
  systemAudioLost: { kind: "warning", text: () => t("meeting:inputs.systemAudioLost") },
  sharingEnded: { kind: "warning", text: () => t("meeting:inputs.sharingEnded") },
  systemSilent: { kind: "warning", text: () => t("meeting:inputs.systemSilent") },
};

/** Nobody looks at the page during a call. */
const TOLD_OUTSIDE: ReadonlySet<InputNotice> = new Set(["waiting", "systemAudioLost", "sharingEnded"]);

/** What belongs to one recording, from the press on "Record" to its end. */
type Active = {
  recordings: Recordings;
  capture: MeetingAudioCapture;
  part: RecordedPart;
  /** The device for which all parts are, whichever the page works with meanwhile. */
  deviceSn: string;
  /** Of the parts that are over. */
  earlierMs: number;
  longestMs: number;
  /** Parts on their way to the disk. */
  ending: Promise<unknown>;
  stopAnalysis: (() => void) | undefined;
};

let active: Active | undefined;
/** A pause, an end or a question whether to discard; there is one at a time. */
let control: Promise<unknown> | undefined;

const set = (state: Partial<MeetingRecorder>) => store.setState(state);
const isIn = (...phases: MeetingRecorder["phase"][]) => phases.includes(store.getState().phase);

function writeTrouble(part: RecordedPart, { trouble, isFinal }: WriteTrouble): void {
  if (trouble === undefined) {
    tellUser("info", t("meeting:writeGoesOn"), { id: WRITE_NOTICE });
    return;
  }
  // The start fails, and says why.
  if (isIn("starting")) return;
  console.warn("[meeting] recording write failed:", trouble);
  if (!isFinal) {
    tellUnsaved(() => t("meeting:writeFailed"));
    void tellOutside("unwritten", t("meeting:recording"), t("meeting:writeFailed"));
  } else if (active?.part === part && isIn("recording", "paused")) void recorder.finish("interrupted");
  else tellWaiting("warning", () => t("meeting:endLost"), { id: WRITE_NOTICE, kind: "recording" });
}

function beginPart(recordings: Recordings, capture: MeetingAudioCapture, after: Promise<unknown>): RecordedPart {
  const part: RecordedPart = new RecordedPart(capture.stream, {
    recordings,
    after,
    clock: () => capture.passedMs,
    trouble: (state) => writeTrouble(part, state),
    begun: (activeRecording) => {
      const { parts, revision } = store.getState();
      set({ activeRecording, parts: [...parts, activeRecording.sessionId], revision: revision + 1 });
    },
  });
  return part;
}

/** The next file begins before the last one ends, so that no word is lost between them. */
function goOnInNextPart(recording: Active): void {
  const over = recording.part;
  recording.earlierMs += over.elapsedMs;
  const ended = over
    .finish()
    .catch((error: unknown) => console.error("[meeting] a part of the recording didn't end well:", error));
  recording.part = beginPart(recording.recordings, recording.capture, ended);
  // The list comes last: between two parts the host would take up the device that the page works with by now.
  recording.ending = recording.part
    .session()
    .catch(() => {})
    .then(refreshRecordings);
}

function tick(): void {
  if (!active || !isIn("recording")) return;
  if (active.part.elapsedMs >= active.longestMs) goOnInNextPart(active);
  const elapsedMs = Math.floor((active.earlierMs + active.part.elapsedMs) / 1000) * 1000;
  if (elapsedMs !== store.getState().elapsedMs) set({ elapsedMs });
}

function hear(recording: Active): void {
  recording.stopAnalysis ??= analyseLevels(recording.capture, soundHeard);
}
function rest(recording: Active): void {
  recording.stopAnalysis?.();
  recording.stopAnalysis = undefined;
  soundRests();
}

function listen(capture: MeetingAudioCapture): void {
  const { microphone, system } = capture.inputs;
  set({ sources: { microphone: microphone !== undefined, system: system !== undefined } });
}

async function capturing(): Promise<{ capture: MeetingAudioCapture; hasSystemAudio: boolean }> {
  const hasSystemAudio = (await desktop()?.meetingSystemAudio?.supported?.()) ?? false;
  const capture = await MeetingAudioCapture.start();
  const computer = Promise.allSettled([
    hasSystemAudio ? capture.attachSystemAudio() : Promise.reject(new Error("unavailable")),
  ]);
  const [microphone] = await Promise.allSettled([capture.attachDefaultMicrophone()]);
  // What is said meanwhile isn't lost; the rest joins when the user has chosen.
  if (microphone.status === "fulfilled" && capture.isAsking) return { capture, hasSystemAudio };
  const [system] = await computer;
  // One voice is better than none, and the page says which is missing.
  if (microphone.status === "fulfilled" || system.status === "fulfilled") return { capture, hasSystemAudio };
  capture.stop();
  throw microphone.reason;
}

async function begin(): Promise<Active> {
  const recordings = desktop()?.recordings as Recordings | undefined;
  if (!recordings) throw new Error(t("meeting:unsupported"));
  if (!(await syncRecordingContext(recordings))) throw new Error(t("meeting:noDevice"));
  const { capture, hasSystemAudio } = await capturing();
  let part: RecordedPart | undefined;
  let deviceSn: string;
  try {
    part = beginPart(recordings, capture, Promise.resolve());
    ({ deviceSn } = await part.session());
  } catch (error) {
    // Else it would begin by itself, with nobody who knows of it, once the host can.
    void part?.abandon();
    capture.stop();
    throw error;
  }
  const recording: Active = {
    recordings,
    capture,
    part,
    deviceSn,
    earlierMs: 0,
    longestMs: Infinity,
    ending: Promise.resolve(),
    stopAnalysis: undefined,
  };
  void longestPartMs().then((longest) => (recording.longestMs = longest));
  followMeetingAudioInputs({
    capture,
    hasSystemAudio,
    notify: (notice) => {
      const text = notices[notice].text();
      tellUser(notices[notice].kind, text, { id: `meeting-${notice}` });
      if (TOLD_OUTSIDE.has(notice)) void tellOutside(notice, t("meeting:recording"), text);
    },
    changed: () => listen(capture),
  });
  const timer = setInterval(tick, TICK_MS);
  capture.onStop(() => clearInterval(timer));
  capture.onStop(sendAlong(() => recording.part.session()));
  capture.onStop(() => rest(recording));
  return recording;
}

/** Everything that listens is let go, whatever became of the files. */
function over(recording: Active, phase: "idle" | "error", error: string | null): void {
  recording.capture.stop();
  if (active === recording) active = undefined;
  set({ phase, error, activeRecording: null, elapsedMs: 0, pauseFailed: false });
}

async function alone(work: () => Promise<void>): Promise<void> {
  if (control) return;
  control = work().finally(() => (control = undefined));
  await control;
}

export const recorder = {
  async start(): Promise<void> {
    // The end of the one before may still have its list read.
    await control?.catch(() => {});
    if (!isIn("idle", "error") || control) return;
    set({ phase: "starting", error: null, autoStopReason: null, parts: [], recordingPageDismissed: false });
    const hasBegun = beginRecordingTracking("recorder");
    try {
      soundBegins();
      active = await begin();
      listen(active.capture);
      hear(active);
      set({ phase: "recording" });
      takeBackNotice(INTERRUPTED_NOTICE);
      hasBegun();
    } catch (error) {
      console.warn("[meeting] a recording couldn't begin:", error);
      const text = microphoneStartError(error, t("meeting:startFailed"));
      set({ phase: "error", error: text });
      const action = isMicrophoneRefused(error) ? microphoneSettings() : undefined;
      tellUser("error", text, action && { action });
    }
  },

  togglePause: () =>
    alone(async () => {
      const recording = active;
      if (!recording || !isIn("recording", "paused")) return;
      const paused = isIn("recording");
      try {
        if (paused) rest(recording);
        await recording.part.setPaused(paused);
        set({ phase: paused ? "paused" : "recording", pauseFailed: false });
      } catch (error) {
        console.warn("[meeting] a pause was refused:", error);
        set({ pauseFailed: paused });
        tellUser("error", t(paused ? "meeting:pauseFailed" : "meeting:resumeFailed"));
      }
      if (isIn("recording")) hear(recording);
    }),

  async pauseAfterSleep(): Promise<void> {
    if (!isIn("recording")) return;
    await recorder.togglePause();
    if (isIn("paused")) tellOfPause();
  },

  async finish(reason?: string): Promise<void> {
    // What the user began before it has its end first.
    await control?.catch(() => {});
    await alone(async () => {
      const recording = active;
      if (!recording || !isIn("recording", "paused")) return;
      set({ phase: "finishing", autoStopReason: reason ?? null });
      try {
        // Nothing is heard from now on, however long the part before takes.
        const [recorded] = await Promise.all([recording.part.finish(), recording.ending]);
        over(recording, "idle", null);
        if (snMatches(recorded.deviceSn, recordingScopeNow()?.deviceSn)) {
          // Its row stays in the list while the host is asked.
          const others = store.getState().recoverable ?? [];
          set({ recoverable: [recorded, ...others.filter(({ sessionId }) => sessionId !== recorded.sessionId)] });
        }
        if (reason) tellOfEnd(recorded.sessionId);
        else if (wayHome(recorded)) pointToMeetings(recorded.deviceSn);
        else tellOfWaiting(recorded);
      } catch (error) {
        console.error("[meeting] a recording didn't end well:", error);
        over(recording, "error", t("meeting:finishFailed"));
        tellUser("error", t("meeting:finishFailed"));
      }
      await refreshRecordings();
    });
  },

  async discard(ask: () => Promise<boolean>): Promise<void> {
    const recording = active;
    if (!recording || !isIn("recording", "paused") || control || store.getState().isDiscardAsked) return;
    set({ isDiscardAsked: true });
    try {
      // It goes on while the user thinks, and may end meanwhile.
      if (await ask()) await discardWhole(recording);
    } finally {
      set({ isDiscardAsked: false });
      await refreshRecordings();
    }
  },
};

async function discardWhole(recording: Active): Promise<void> {
  if (active !== recording) {
    // What has ended by itself is what they mean. Whoever has finished it elsewhere keeps it.
    if (store.getState().autoStopReason !== null) await discardParts(store.getState().parts, recording.deviceSn);
    return;
  }
  await alone(async () => {
    if (!isIn("recording", "paused")) return;
    set({ phase: "finishing" });
    try {
      await Promise.all([recording.part.drop(), recording.ending]);
      await discardParts(store.getState().parts, recording.deviceSn);
      over(recording, "idle", null);
    } catch (error) {
      console.error("[meeting] discard recording failed:", error);
      over(recording, "error", t("meeting:discardRecordingFailed"));
      tellUser("error", t("meeting:discardRecordingFailed"));
    }
  });
}

/** Who records from elsewhere learns where the recording went. */
function pointToMeetings(deviceSn: string): void {
  useShortcutDestinationGuideStore.getState().requestGuide({ destination: "meetings", deviceSn });
}
