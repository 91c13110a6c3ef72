import { desktop } from "#src/utils/desktop.ts";
import type { LaneName, MeetingAudioCapture } from "./meeting-audio.ts";
import { retryingLane } from "./retrying-lane.ts";

const MEETING_AUDIO_INPUT_RETRY_DELAYS_MS = [500, 1000, 2000, 4000];
const LOOK_MS = 1500;
const SYSTEM_AUDIO_RETRY_DELAYS_MS = [1000, 2000, 5000, 15_000];

export type InputNotice = "waiting" | "switched" | "systemAudioLost" | "systemSilent";
type Following = {
  capture: MeetingAudioCapture;
  notify: (notice: InputNotice) => void;
  /** This computer can give what it plays. */
  hasSystemAudio: boolean;
  /** What is heard has changed. */
  changed: () => void;
  media?: Pick<MediaDevices, "addEventListener" | "removeEventListener">;
};

/** Keeps the recording with the inputs that the computer has, as long as it runs. It ends with the capture. */
export function followMeetingAudioInputs({
  capture,
  notify,
  hasSystemAudio,
  changed,
  media = navigator.mediaDevices,
}: Following): void {
  let active = true;
  let waiting = false;
  let systemLost = false;
  let known = "";
  const isActive = () => active;

  const watch = (lane: LaneName, again: () => void) =>
    capture.inputs[lane]?.addEventListener("ended", again, { once: true });
  const attachMicrophone = async (): Promise<boolean> => {
    const microphones = await capture.microphones();
    try {
      await capture.attachDefaultMicrophone();
    } catch {
      if (!active) return false;
      if (!microphones.count) capture.detach("microphone");
      changed();
      if (!waiting) notify("waiting");
      waiting = true;
      return false;
    }
    if (!active) return true;
    known = microphones.state;
    waiting = false;
    watch("microphone", microphone.request);
    changed();
    notify("switched");
    return true;
  };
  const watchSystem = () => {
    watch("system", system.request);
    void capture.isSharedSoundSilent().then((isSilent) => isSilent && notify("systemSilent"));
  };
  const attachSystem = async (): Promise<boolean> => {
    try {
      await capture.attachSystemAudio();
    } catch {
      if (!active) return false;
      capture.detach("system");
      changed();
      if (!systemLost) notify("systemAudioLost");
      systemLost = true;
      return false;
    }
    systemLost = false;
    watchSystem();
    changed();
    return true;
  };
  const microphone = retryingLane(attachMicrophone, MEETING_AUDIO_INPUT_RETRY_DELAYS_MS, isActive);
  const system = retryingLane(attachSystem, SYSTEM_AUDIO_RETRY_DELAYS_MS, isActive);

  // Whatever was plugged in or out, or chosen in the system's settings: the default may be another one now.
  const look = async () => {
    const { state } = await capture.microphones();
    if (active && (state !== known || capture.inputs.microphone?.readyState !== "live")) microphone.request();
  };
  const devicesChanged = () => void look().catch(() => {});
  media.addEventListener("devicechange", devicesChanged);
  // Of several changes within a second the browser tells only some.
  const timer = setInterval(devicesChanged, LOOK_MS);
  const off = desktop()?.meetingSystemAudio?.onChanged?.(system.request);
  capture.onStop(() => {
    active = false;
    clearInterval(timer);
    microphone.clear();
    system.clear();
    media.removeEventListener("devicechange", devicesChanged);
    off?.();
  });

  watch("microphone", microphone.request);
  if (capture.inputs.system) watchSystem();
  else if (hasSystemAudio) system.request();
  void capture.microphones().then((now) => {
    known = now.state;
    // What wasn't there at the start may still come.
    if (!capture.inputs.microphone) microphone.request();
    return undefined;
  });
}
