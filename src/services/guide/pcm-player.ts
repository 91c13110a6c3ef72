import { fromBase64 } from "#shared/base64.ts";
import { pause } from "#src/utils/pause.ts";
import { createPcm16ChunkAligner, loudness } from "./pcm.ts";

const RATE = 24_000;
const FIRST_LEAD = 0.05;
const LEAD = 0.02;
/** Nothing that is said at once lasts longer. */
const MOST_AHEAD = 120;

/** Plays what a voice sends, piece after piece on the clock of the sound card, and falls silent at once. */
export class PcmPlayer {
  #audio: AudioContext | undefined;
  #analyser: AnalyserNode | undefined;
  #next = 0;
  readonly #aligner = createPcm16ChunkAligner();
  readonly #scheduled = new Set<AudioBufferSourceNode>();
  readonly #wave = new Float32Array(512);

  /** A new utterance. */
  begin(): void {
    this.stop();
    this.#next = this.#open().currentTime + FIRST_LEAD;
  }

  write(pcmBase64: string): void {
    const audio = this.#open();
    const bytes = this.#aligner.push(fromBase64(pcmBase64) ?? new Uint8Array());
    const length = bytes.length / 2;
    if (length === 0 || this.#next - audio.currentTime > MOST_AHEAD) return;
    const samples = new DataView(bytes.buffer);
    const buffer = audio.createBuffer(1, length, RATE);
    const wave = buffer.getChannelData(0);
    for (let at = 0; at < length; at++) wave[at] = samples.getInt16(at * 2, true) / 32_768;
    const source = audio.createBufferSource();
    source.buffer = buffer;
    source.connect(this.#analyser!);
    source.addEventListener("ended", () => this.#scheduled.delete(source));
    this.#scheduled.add(source);
    const start = Math.max(this.#next, audio.currentTime + LEAD);
    source.start(start);
    this.#next = start + buffer.duration;
  }

  /** Settles when all that was written until now has played. */
  async finish(): Promise<void> {
    if (this.#audio) await pause(this.left() + 50);
  }

  /** Milliseconds that are still to be heard. */
  left(): number {
    return this.#audio ? Math.max(0, this.#next - this.#audio.currentTime) * 1000 : 0;
  }

  stop(): void {
    for (const source of this.#scheduled) {
      source.stop();
      source.disconnect();
    }
    this.#scheduled.clear();
    this.#aligner.reset();
    this.#next = this.#audio?.currentTime ?? 0;
  }

  level(): number {
    if (!this.#analyser || this.#scheduled.size === 0) return 0;
    this.#analyser.getFloatTimeDomainData(this.#wave);
    return loudness(this.#wave);
  }

  dispose(): void {
    this.stop();
    void this.#audio?.close().catch(() => {});
    this.#audio = undefined;
    this.#analyser = undefined;
  }

  #open(): AudioContext {
    if (!this.#audio || this.#audio.state === "closed") {
      this.#audio = new AudioContext({ sampleRate: RATE });
      this.#analyser = this.#audio.createAnalyser();
      this.#analyser.fftSize = 512;
      this.#analyser.connect(this.#audio.destination);
    }
    if (this.#audio.state === "suspended") void this.#audio.resume().catch(() => {});
    return this.#audio;
  }
}
