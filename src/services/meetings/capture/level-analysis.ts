import type { MeetingAudioCapture } from "./meeting-audio.ts";

const PERIOD_MS = 40;
/** Where voices are, in hertz. */
const BANDS = [80, 250, 500, 1000, 2000, 5000];
const [QUIETEST, LOUDEST] = [-85, -25];

export type MeetingLevels = { bands: number[]; /** Of everything together. */ level: number };

/** Measures the mix as long as it isn't ended; also while the window is out of sight. */
export function analyseLevels(capture: MeetingAudioCapture, hear: (levels: MeetingLevels, passedMs: number) => void) {
  const analyser = capture.analyser({
    fftSize: 1024,
    smoothingTimeConstant: 0.5,
    minDecibels: QUIETEST,
    maxDecibels: LOUDEST,
  });
  const bins = new Uint8Array(analyser.frequencyBinCount);
  const wave = new Float32Array(analyser.fftSize);
  const width = analyser.context.sampleRate / analyser.fftSize;
  let last = performance.now();
  const measure = () => {
    const now = performance.now();
    analyser.getByteFrequencyData(bins);
    analyser.getFloatTimeDomainData(wave);
    const bands = BANDS.slice(1).map((end, at) => {
      const band = bins.subarray(Math.floor((BANDS[at] ?? 0) / width), Math.ceil(end / width));
      return Math.max(0, ...band) / 255;
    });
    const loudness = Math.sqrt(wave.reduce((sum, sample) => sum + sample * sample, 0) / wave.length);
    // Loudness as ears have it: from a whisper at 0 to a shout at 1.
    const level = loudness > 0 ? Math.min(1, Math.max(0, (20 * Math.log10(loudness) + 55) / 45)) : 0;
    hear({ bands, level }, now - last);
    last = now;
  };
  const timer = setInterval(measure, PERIOD_MS);
  return () => {
    clearInterval(timer);
    analyser.disconnect();
  };
}
