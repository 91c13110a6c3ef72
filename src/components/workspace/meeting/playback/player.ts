import { createStore } from "zustand/vanilla";
import { isRecord } from "#shared/readers.ts";
import type { MeetingSpeakerInterval } from "#src/utils/meetings/transcript/speaker-intervals.ts";
import { computeMeetingSpeakerAutoAdvance } from "#src/utils/meetings/transcript/speaker-tracks.ts";
import { revealUnknownDuration } from "#src/components/preview/kinds/reveal-duration.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

/** Fine enough for a word, and for the end of what one speaker says. */
const TICK_MS = 50;
const MAX_AUDIO_PATH_CHARS = 1000;

/** A path that may be asked of the device: one of its own files, and no way out of a folder. */
export function safeMeetingAudioPath(value: unknown): string {
  const path = typeof value === "string" ? value.trim() : "";
  const isOdd = !path || path.length > MAX_AUDIO_PATH_CHARS || path.includes("\0") || /^[a-z][\w+.-]*:/i.test(path);
  return isOdd || path.split(/[/\\]/).includes("..") ? "" : path;
}

export const finiteMeetingTimeSec = (value: unknown): number =>
  typeof value === "number" && Number.isFinite(value) ? Math.max(0, value) : 0;

export type MeetingPlaybackSource = {
  meetingId: string;
  audioPath: string;
  /** Until the sound itself says how long it is. */
  fallbackDurationSec: number;
  /** The passage that is wanted. It plays to its end, until the user goes elsewhere. */
  startSec?: number | undefined;
  endSec?: number | undefined;
};
/** Only this speaker is heard, from stretch to stretch. */
export type SpeakerFocus = {
  speaker: string;
  displayName: string;
  intervals: readonly MeetingSpeakerInterval[];
  index: number;
};
export type PlaybackState = {
  source: MeetingPlaybackSource | undefined;
  phase: "loading" | "playing" | "paused" | "failed";
  currentTime: number;
  duration: number;
  rate: number;
  volume: number;
  muted: boolean;
  focus: SpeakerFocus | undefined;
};

export function readStoredVolume(): { volume: number; muted: boolean } {
  const stored = storage.getObject(STORAGE_KEYS.meetingVolume);
  const { volume, muted } = isRecord(stored) ? stored : {};
  return { volume: typeof volume === "number" ? Math.min(1, Math.max(0, volume)) : 1, muted: muted === true };
}

const passageOf = ({ startSec = 0, endSec }: MeetingPlaybackSource) =>
  endSec !== undefined && endSec > startSec ? { start: startSec, end: endSec } : undefined;

/** The one voice of a meeting's page. Transcript, speakers and the bar below them all read and drive it. */
export class MeetingPlayer {
  readonly store = createStore<PlaybackState>(() => ({
    source: undefined,
    phase: "paused",
    currentTime: 0,
    duration: 0,
    rate: 1,
    focus: undefined,
    ...readStoredVolume(),
  }));
  #media: HTMLAudioElement | undefined;
  #timer: ReturnType<typeof setInterval> | undefined;
  #endSearch: (() => void) | undefined;
  /** The sound isn't there yet, and this place is where it begins. */
  #place: number | undefined;
  #isWanted = false;
  #passage: { start: number; end: number } | undefined;

  /** The element that plays, until the result is called. */
  readonly attach = (media: HTMLAudioElement | null): (() => void) | undefined => {
    if (!media) return undefined;
    this.#media = media;
    const { volume, muted } = this.store.getState();
    Object.assign(media, { volume, muted });
    return () => {
      this.stop();
      this.#media = undefined;
    };
  };

  prepare(source: MeetingPlaybackSource): void {
    const { source: before } = this.store.getState();
    if (before?.audioPath === source.audioPath && before.meetingId === source.meetingId) {
      const isNew = source.startSec !== before.startSec || source.endSec !== before.endSec;
      if (source.startSec !== undefined && isNew) this.seek(source.startSec);
      if (isNew) this.#passage = passageOf(source);
      this.store.setState({ source });
      return;
    }
    this.stop();
    this.#passage = passageOf(source);
    const currentTime = source.startSec ?? 0;
    this.#place = currentTime;
    this.store.setState({
      source,
      phase: "loading",
      currentTime,
      duration: finiteMeetingTimeSec(source.fallbackDurationSec),
      rate: 1,
    });
  }

  stop(): void {
    this.#rest();
    this.#endSearch?.();
    this.#endSearch = undefined;
    this.#media?.pause();
    this.#isWanted = false;
    this.store.setState({ source: undefined, focus: undefined, phase: "paused", currentTime: 0, duration: 0 });
  }

  play(): void {
    const { phase } = this.store.getState();
    this.#isWanted = true;
    if (phase === "loading" || phase === "failed") return;
    this.#media?.play().catch(() => this.store.setState({ phase: "paused" }));
  }

  pause(): void {
    this.#isWanted = false;
    this.#media?.pause();
  }

  toggle(): void {
    if (this.store.getState().phase === "playing") this.pause();
    else this.play();
  }

  /** Whoever goes to another place wants to hear everybody there. */
  seek(seconds: number, { preserveSpeakerFocus = false } = {}): void {
    const { duration, phase } = this.store.getState();
    const place = Math.min(finiteMeetingTimeSec(seconds), duration || Infinity);
    this.#passage = undefined;
    if (!preserveSpeakerFocus) this.clearSpeakerFocus();
    if (phase === "loading") this.#place = place;
    else if (this.#media) this.#media.currentTime = place;
    this.store.setState({ currentTime: place });
  }

  playFrom(seconds: number): void {
    this.seek(seconds);
    this.play();
  }

  /** Plays what one speaker says, from one of their stretches on. */
  playSpeaker(focus: SpeakerFocus): void {
    this.store.setState({ focus });
    this.seek(focus.intervals[focus.index]?.start ?? 0, { preserveSpeakerFocus: true });
    this.play();
  }

  readonly clearSpeakerFocus = (): void => this.store.setState({ focus: undefined });

  setRate(rate: number): void {
    if (this.#media) this.#media.playbackRate = rate;
    this.store.setState({ rate });
  }

  setVolume(volume: number): void {
    this.#sound({ volume: Math.min(1, Math.max(0, volume)), muted: false });
  }

  toggleMute(): void {
    const { volume, muted } = this.store.getState();
    this.#sound({ volume, muted: !muted });
  }

  fail(): void {
    this.#rest();
    this.store.setState({ phase: "failed" });
  }

  /** The device may be there again. */
  retry(): void {
    this.#place = this.store.getState().currentTime;
    this.store.setState({ phase: "loading" });
    this.#media?.load();
  }

  /** What the element tells. Its sound may come again under another address, which changes nothing for the listener. */
  readonly events = {
    onLoadedMetadata: () => {
      const media = this.#media;
      if (!media) return;
      const begin = () => {
        this.#endSearch = undefined;
        if (this.#place !== undefined) media.currentTime = this.#place;
        this.#place = undefined;
        media.playbackRate = this.store.getState().rate;
        this.store.setState({ duration: finiteMeetingTimeSec(media.duration) || this.store.getState().duration });
        if (this.store.getState().phase === "loading") this.store.setState({ phase: "paused" });
        if (this.#isWanted) this.play();
      };
      this.#endSearch = revealUnknownDuration(media, begin);
      if (!this.#endSearch) begin();
    },
    onPlay: () => {
      if (this.#endSearch) return;
      this.store.setState({ phase: "playing" });
      this.#timer ??= setInterval(this.#tick, TICK_MS);
    },
    onPause: () => {
      if (this.#endSearch) return;
      this.#rest();
      if (this.store.getState().phase === "playing") this.store.setState({ phase: "paused" });
      this.#tick();
    },
  };

  #sound(sound: { volume: number; muted: boolean }): void {
    if (this.#media) Object.assign(this.#media, sound);
    this.store.setState(sound);
    storage.keep(STORAGE_KEYS.meetingVolume, sound);
  }

  #rest(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  readonly #tick = (): void => {
    const { focus, phase } = this.store.getState();
    // Under a new address the sound begins at its start for a moment.
    if (!this.#media || phase === "loading" || this.#media.seeking || this.#media.readyState === 0) return;
    const currentTime = finiteMeetingTimeSec(this.#media.currentTime);
    this.store.setState({ currentTime });
    if (focus) this.#keepTo(focus, currentTime);
    const passage = this.#passage;
    if (!passage || phase !== "playing" || currentTime < passage.end) return;
    this.pause();
    this.seek(passage.start);
    this.#passage = passage;
  };

  #keepTo(focus: SpeakerFocus, position: number): void {
    const { speaker, intervals, index } = focus;
    const track = { speaker, mergedIntervals: intervals };
    // Whoever goes elsewhere ends this, so a place far behind the end only says that the page was busy.
    const noticed = Math.min(position, (intervals[index]?.end ?? position) + 1);
    const next = computeMeetingSpeakerAutoAdvance([track], { speaker, index }, noticed);
    if (next.kind === "advance") {
      this.store.setState({ focus: { ...focus, index: next.anchor.index } });
      this.seek(next.seekTo, { preserveSpeakerFocus: true });
    } else if (next.kind === "stop") {
      this.pause();
      this.seek(intervals[index]?.end ?? position);
    } else if (next.kind === "reset") this.clearSpeakerFocus();
  }
}
