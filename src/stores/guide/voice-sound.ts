import { PcmPlayer } from "#src/services/guide/pcm-player.ts";

/** A line that stops in the middle of a sentence has ended there. */
const STALLED_MS = 2000;

/** One utterance after the other, as it comes over the line. What comes outside of one isn't heard. */
export class VoiceSound {
  readonly #onSpeaking: (isSpeaking: boolean) => void;
  readonly #player = new PcmPlayer();
  #current: { isWhole: boolean } | undefined;
  #stalled: ReturnType<typeof setTimeout> | undefined;

  constructor(onSpeaking: (isSpeaking: boolean) => void) {
    this.#onSpeaking = onSpeaking;
  }

  /** The last utterance has come to its end. */
  get isWhole(): boolean {
    return this.#current?.isWhole ?? false;
  }

  level = (): number => this.#player.level();

  begin(): void {
    this.stop();
    this.#current = { isWhole: false };
    this.#player.begin();
    this.#watch();
    this.#onSpeaking(true);
  }

  play(pcmBase64: string): void {
    if (!this.#current || this.#current.isWhole) return;
    this.#player.write(pcmBase64);
    this.#watch();
  }

  async finish(): Promise<void> {
    const current = this.#current;
    if (!current || current.isWhole) return;
    clearTimeout(this.#stalled);
    current.isWhole = true;
    await this.#player.finish();
    if (this.#current === current) this.#onSpeaking(false);
  }

  stop(): void {
    clearTimeout(this.#stalled);
    if (!this.#current) return;
    this.#current = undefined;
    this.#player.stop();
    this.#onSpeaking(false);
  }

  end(): void {
    this.stop();
    this.#player.dispose();
  }

  #watch(): void {
    clearTimeout(this.#stalled);
    this.#stalled = setTimeout(() => void this.finish(), this.#player.left() + STALLED_MS);
  }
}
