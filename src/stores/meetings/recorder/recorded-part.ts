import type { RecordingSnapshot } from "#shared/recordings.ts";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import { PieceWriter, type WriteTrouble } from "./piece-writer.ts";
import { refreshRecordings } from "./recordings.ts";
import { watchWriter, writeOn, writerIsDone } from "./unwritten.ts";

export type Recordings = Required<NonNullable<DesktopBridge["recordings"]>>;

const MEETING_TYPE = "audio/webm;codecs=opus";
/** Enough for every voice in a room, and a meeting of an hour has 29 MB. */
const BITS_PER_SECOND = 64_000;
/** A page that dies takes no more than this with it. */
const PIECE_MS = 1000;
/** How long the user waits at the end for a disk that takes nothing. The page writes on afterwards. */
const DRAIN_MS = 10_000;

type Surroundings = {
  recordings: Recordings;
  /** The part before has to be over before the host takes another one. */
  after: Promise<unknown>;
  /** In milliseconds of sound: neither the computer's sleep nor its clock take part. */
  clock: () => number;
  trouble: (state: WriteTrouble) => void;
  begun: (session: RecordingSnapshot) => void;
};

/** One file of a recording. There is a second one when the first comes to the length that the device takes. */
export class RecordedPart {
  readonly #recorder: MediaRecorder;
  readonly #writer: PieceWriter;
  readonly #around: Surroundings;
  /** When the first sound came. */
  #startedAt: number | undefined;
  #session: Promise<RecordingSnapshot> | undefined;
  #finished: Promise<RecordingSnapshot> | undefined;
  #pausedTotalMs = 0;
  #pausedAt: number | undefined;
  #isEnding = false;

  constructor(stream: MediaStream, around: Surroundings) {
    this.#around = around;
    this.#recorder = new MediaRecorder(stream, { mimeType: MEETING_TYPE, audioBitsPerSecond: BITS_PER_SECOND });
    this.#writer = new PieceWriter(async (piece) => {
      const { sessionId } = await this.session();
      await around.recordings.append(sessionId, piece);
    }, around.trouble);
    watchWriter(this.#writer);
    this.#recorder.ondataavailable = ({ data }) => this.#writer.add(data);
    this.#recorder.onstart = () => (this.#startedAt = around.clock());
    this.#recorder.onstop = () => {
      if (!this.#isEnding) around.trouble({ trouble: new Error("the browser has stopped recording"), isFinal: true });
    };
    // What is said while the host makes room is there already.
    this.#recorder.start(PIECE_MS);
  }

  /** A failed start is tried again with the next piece. */
  session(): Promise<RecordingSnapshot> {
    const { after, recordings, begun } = this.#around;
    this.#session ??= after.then(async () => {
      const session = await recordings.start({ mimeType: MEETING_TYPE });
      begun(session);
      return session;
    });
    this.#session.catch(() => (this.#session = undefined));
    return this.#session;
  }

  get elapsedMs(): number {
    const now = this.#pausedAt ?? this.#around.clock();
    return Math.max(0, now - (this.#startedAt ?? now) - this.#pausedTotalMs);
  }

  /** The page pauses before the host does, and goes on after it: nothing is recorded that the host counts as pause. */
  async setPaused(paused: boolean): Promise<void> {
    const { sessionId } = await this.session();
    if (paused) this.#pause();
    try {
      await this.#around.recordings.setPaused(sessionId, paused);
    } catch (error) {
      if (paused) this.#resume();
      throw error;
    }
    if (!paused) this.#resume();
  }

  /** Answers the recording as the host has it, with every piece that could be written. */
  finish(): Promise<RecordingSnapshot> {
    this.#finished ??= this.#finish();
    return this.#finished;
  }

  /** Ends it without writing what is still on its way. No file is begun for it any more. */
  abandon(): Promise<void> {
    this.#recorder.ondataavailable = null;
    this.#writer.end();
    writerIsDone(this.#writer);
    return this.#stopped();
  }

  async drop(): Promise<void> {
    await this.abandon();
    const { sessionId } = await this.session();
    await this.#around.recordings.finish(sessionId, this.elapsedMs);
    await this.#around.recordings.discard(sessionId);
  }

  async #finish(): Promise<RecordingSnapshot> {
    const durationMs = this.elapsedMs;
    await this.#stopped();
    const isWhole = await this.#writer.drained(DRAIN_MS);
    const end = async () => {
      const { sessionId } = await this.session();
      return this.#around.recordings.finish(sessionId, durationMs);
    };
    let session: RecordingSnapshot;
    try {
      session = await end();
    } catch (error) {
      // The disk has no room for its file yet. Once it gets one it must end, or the host would take it for one that runs.
      void this.#endLater(end);
      throw error;
    }
    if (isWhole || this.#writer.failed) writerIsDone(this.#writer);
    else void writeOn(session.sessionId, this.#writer).then(refreshRecordings);
    return session;
  }

  async #endLater(end: () => Promise<unknown>): Promise<void> {
    if (await this.#writer.drained())
      await end().catch((error: unknown) => console.error("[meeting] a late recording didn't end well:", error));
    writerIsDone(this.#writer);
    await refreshRecordings();
  }

  #stopped(): Promise<void> {
    const recorder = this.#recorder;
    this.#isEnding = true;
    if (recorder.state === "inactive") return Promise.resolve();
    return new Promise((resolve) => {
      recorder.addEventListener("stop", () => resolve(), { once: true });
      recorder.addEventListener("error", () => resolve(), { once: true });
      try {
        recorder.stop();
      } catch (error) {
        console.warn("[meeting] the recorder could not be stopped; finalizing the audio already written:", error);
        resolve();
      }
    });
  }

  #pause(): void {
    if (this.#recorder.state === "recording") this.#recorder.pause();
    this.#pausedAt ??= this.#around.clock();
  }

  #resume(): void {
    const now = this.#around.clock();
    this.#pausedTotalMs += now - (this.#pausedAt ?? now);
    this.#pausedAt = undefined;
    if (this.#recorder.state === "paused") this.#recorder.resume();
  }
}
