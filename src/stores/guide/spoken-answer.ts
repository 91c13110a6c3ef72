import { type PcmCapture, startPcmCapture } from "#src/services/guide/pcm-capture.ts";
import { recordingOf } from "#src/services/guide/pcm-recording.ts";
import type { GuideStep } from "#src/services/guide/profile-update.ts";
import type { OnboardingRealtimeVoice } from "#src/services/guide/realtime-voice.ts";

/** Two minutes. Whoever says more has their answer taken then. */
const MOST_FRAMES = 2400;
/** What is shorter than half a second has no word in it. */
const FEWEST_FRAMES = 10;
/** The cloud takes a longer pause for the end. */
const MOST_QUIET = 10;
const QUIET = 0.08;

/** Something that the user says. All of it is kept until it was understood, so a line that dies loses no word. */
export class SpokenAnswer {
  /** To what it is an answer. */
  readonly step: GuideStep;
  /** What was understood, once that is known. */
  readonly transcript = Promise.withResolvers<string>();
  words: string | undefined;
  /** The user has said all. */
  isCommitted = false;
  /** It was saved, or is about to be: whatever else comes of it doesn't count. */
  isTaken = false;
  /** The voice took it for the end of the talk and has saved nothing. */
  isLast = false;
  /** The user holds the button, and so may think in between: long pauses are left out. */
  isHeld = false;
  /** Nothing was said yet. */
  isSilent = true;
  level = 0;
  #quiet = 0;
  readonly #frames: string[] = [];
  #capture: PcmCapture | undefined;
  #client: OnboardingRealtimeVoice | undefined;

  constructor(step: GuideStep) {
    this.step = step;
  }

  get isLongEnough(): boolean {
    return this.#frames.length >= FEWEST_FRAMES;
  }
  get isDelivered(): boolean {
    return this.#client !== undefined;
  }

  /** Opens the microphone, unless the answer has ended by then. */
  async record(onFull: () => void, onUnplugged: () => void): Promise<void> {
    const capture = await startPcmCapture(
      (frame) => {
        this.#quiet = this.level < QUIET ? this.#quiet + 1 : 0;
        this.isSilent &&= this.#quiet > 0;
        if (this.isCommitted || (this.isHeld && this.#quiet > MOST_QUIET)) return;
        this.#frames.push(frame);
        this.#client?.appendAudio(frame);
        if (this.#frames.length >= MOST_FRAMES) onFull();
      },
      (level) => (this.level = level),
      onUnplugged,
    );
    if (this.isCommitted) capture.stop();
    else this.#capture = capture;
  }

  /** A line hears all of it from the beginning, and then the rest as it is said. */
  deliverTo(client: OnboardingRealtimeVoice | undefined): void {
    this.#client = client;
    for (const frame of client ? this.#frames : []) client?.appendAudio(frame);
    if (this.isCommitted) client?.commitAudio();
  }

  /** Closes the microphone. */
  close(): void {
    this.isCommitted = true;
    this.#capture?.stop();
    this.#capture = undefined;
  }

  /** The user has ended, and the line mustn't wait for a pause. */
  commit(): void {
    this.close();
    this.#client?.commitAudio();
  }

  recording = (): Blob => recordingOf(this.#frames);
}
