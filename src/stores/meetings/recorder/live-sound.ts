import { advanceMeetingRecordingWaveform, emptyWaveform } from "#src/services/meetings/waveform.ts";
import type { MeetingLevels } from "#src/services/meetings/capture/level-analysis.ts";

const SILENCE = [0, 0, 0, 0, 0];

/** How loud the recording is now. Views read it with each frame; nothing is drawn anew because of it. */
export const liveSound = { levels: SILENCE, waveform: emptyWaveform };

export function soundHeard({ bands, level }: MeetingLevels, passedMs: number): void {
  liveSound.levels = bands;
  liveSound.waveform = advanceMeetingRecordingWaveform(liveSound.waveform, passedMs, level);
}

export function soundRests(): void {
  liveSound.levels = SILENCE;
}

export function soundBegins(): void {
  liveSound.levels = SILENCE;
  liveSound.waveform = emptyWaveform;
}
