import { Listeners } from "#shared/listeners.ts";
import { loudness } from "./pcm.ts";
import { getOnboardingTtsConfig, synthesizeOnboardingSpeech } from "./speech.ts";
import { projectOnboardingSpeechSegments } from "./speech-segments.ts";

const MOST_READY = 2;
const FIRST_PLAYBACK_MS = 12_000;
const PLAYBACK_START_MS = 4000;
const STALLED_MS = 15_000;

export type SpeechState = { active: boolean; speaking: boolean; waitingForPlayback: boolean };
const SILENT: SpeechState = { active: false, speaking: false, waitingForPlayback: false };

type Playing = { sound: HTMLAudioElement; address: string; audio?: AudioContext; analyser?: AnalyserNode };

/** One line that is being read out. Whatever belongs to it ends with its signal. */
type Turn = {
  abort: AbortController;
  text: string;
  consumed: number;
  isFinal: boolean;
  isMaking: boolean;
  hasPlayed: boolean;
  pending: string[];
  ready: string[];
  playing?: Playing | undefined;
  firstPlayback?: ReturnType<typeof setTimeout> | undefined;
  watchdog?: ReturnType<typeof setTimeout> | undefined;
};

/**
 * Reads lines out, sentence by sentence: the first is heard while later ones are made. Speech is an extra, so any failure
 * only silences the line.
 */
export class GuideSpeechQueue {
  readonly #isAllowed: () => boolean;
  readonly #listeners = new Listeners();
  readonly #wave = new Float32Array(512);
  #turn: Turn | undefined;
  #state = SILENT;

  constructor(isAllowed: () => boolean) {
    this.#isAllowed = isAllowed;
  }

  readonly subscribe = (listener: () => void): (() => void) => this.#listeners.add(listener);
  readonly getSnapshot = (): SpeechState => this.#state;
  isActive = (): boolean => this.#turn !== undefined;

  beginTurn(): boolean {
    this.cancel();
    if (!this.#maySpeak()) return false;
    this.#turn = {
      abort: new AbortController(),
      text: "",
      consumed: 0,
      isFinal: false,
      isMaking: false,
      hasPlayed: false,
      pending: [],
      ready: [],
    };
    this.#publish(false);
    return true;
  }

  /** Takes the whole line, as far as it is known. */
  appendCumulative = (text: string): boolean => this.#take(text, false);
  finishTurn = (text: string): boolean => this.#take(text, true);
  speakImmediate = (text: string): boolean => this.beginTurn() && this.#take(text, true);

  cancel = (): void => {
    const turn = this.#turn;
    if (!turn) return;
    this.#turn = undefined;
    turn.abort.abort();
    clearTimeout(turn.firstPlayback);
    this.#release(turn);
    for (const address of turn.ready) URL.revokeObjectURL(address);
    this.#publish(false);
  };

  /** Undefined while nothing is heard, or nobody can tell how loud it is. */
  getOutputLevel = (): number | undefined => {
    const analyser = this.#state.speaking ? this.#turn?.playing?.analyser : undefined;
    if (!analyser) return undefined;
    analyser.getFloatTimeDomainData(this.#wave);
    return loudness(this.#wave, 3);
  };

  #maySpeak = () => this.#isAllowed() && getOnboardingTtsConfig() !== undefined;

  #take(text: string, isFinal: boolean): boolean {
    if (!this.#maySpeak()) {
      this.cancel();
      return false;
    }
    const known = this.#turn;
    const goesOn = known && text.startsWith(known.text.slice(0, known.consumed));
    if (!goesOn && !this.beginTurn()) return false;
    const turn = this.#turn!;
    const { segments, consumedChars } = projectOnboardingSpeechSegments(text.slice(turn.consumed), isFinal);
    turn.text = text;
    turn.consumed += consumedChars;
    turn.pending.push(...segments);
    turn.isFinal = isFinal;
    if (!turn.hasPlayed && turn.pending.length) turn.firstPlayback ??= setTimeout(this.cancel, FIRST_PLAYBACK_MS);
    this.#publish(this.#state.speaking);
    this.#goOn(turn);
    return true;
  }

  #goOn(turn: Turn): void {
    if (turn !== this.#turn) return;
    if (!this.#isAllowed()) return this.cancel();
    void this.#make(turn);
    this.#play(turn);
  }

  async #make(turn: Turn): Promise<void> {
    if (turn.isMaking || turn.ready.length >= MOST_READY || turn.pending.length === 0) return;
    const piece = turn.pending.shift()!;
    turn.isMaking = true;
    try {
      const address = await synthesizeOnboardingSpeech(piece, { signal: turn.abort.signal });
      if (turn === this.#turn && this.#isAllowed()) {
        clearTimeout(turn.firstPlayback);
        turn.ready.push(address);
      } else URL.revokeObjectURL(address);
    } catch (error) {
      if (turn !== this.#turn) return;
      console.info("[onboarding-tts] synthesis failed; continuing with text", error instanceof Error ? error.name : "");
      this.cancel();
    }
    turn.isMaking = false;
    this.#goOn(turn);
  }

  #play(turn: Turn): void {
    if (turn.playing) return;
    const address = turn.ready.shift();
    if (address === undefined) {
      if (turn.isFinal && !turn.isMaking && turn.pending.length === 0) this.cancel();
      return;
    }
    const sound = new Audio(address);
    const playing: Playing = { sound, address };
    turn.playing = playing;
    const isCurrent = () => turn === this.#turn && turn.playing === playing;
    const watch = (limit: number) => {
      clearTimeout(turn.watchdog);
      turn.watchdog = setTimeout(() => isCurrent() && this.cancel(), limit);
    };
    const whileAllowed = (work: () => unknown) => () => {
      if (!isCurrent()) return;
      if (this.#isAllowed()) work();
      else this.cancel();
    };
    const begin = () => {
      turn.hasPlayed = true;
      this.#publish(true);
      watch(STALLED_MS);
    };
    const end = () => {
      if (!isCurrent()) return;
      this.#release(turn);
      this.#publish(false);
      this.#goOn(turn);
    };
    sound.addEventListener("playing", whileAllowed(begin));
    sound.addEventListener(
      "timeupdate",
      whileAllowed(() => this.#state.speaking && watch(STALLED_MS)),
    );
    sound.addEventListener("error", () => isCurrent() && this.cancel());
    sound.addEventListener("ended", end);
    watch(PLAYBACK_START_MS);
    this.#measure(playing);
    sound.play().catch(() => isCurrent() && this.cancel());
    void this.#make(turn);
  }

  /** Only a sound card that runs already may get the voice: another one would swallow it. */
  #measure(playing: Playing): void {
    if (typeof AudioContext === "undefined") return;
    const audio = new AudioContext();
    playing.audio = audio;
    const route = () => {
      if (this.#turn?.playing !== playing || audio.state !== "running") return;
      const analyser = audio.createAnalyser();
      analyser.fftSize = 512;
      audio.createMediaElementSource(playing.sound).connect(analyser).connect(audio.destination);
      playing.analyser = analyser;
    };
    audio.resume().then(route, () => {});
  }

  #release(turn: Turn): void {
    clearTimeout(turn.watchdog);
    const { playing } = turn;
    turn.playing = undefined;
    if (!playing) return;
    playing.sound.pause();
    playing.sound.removeAttribute("src");
    URL.revokeObjectURL(playing.address);
    void playing.audio?.close().catch(() => {});
  }

  #publish(speaking: boolean): void {
    const active = this.#turn !== undefined;
    const next = { active, speaking, waitingForPlayback: active && !this.#turn?.hasPlayed };
    const { active: was, speaking: spoke, waitingForPlayback: waited } = this.#state;
    if (next.active === was && next.speaking === spoke && next.waitingForPlayback === waited) return;
    this.#state = next;
    this.#listeners.tell();
  }
}
