import { type FileHandle, open } from "node:fs/promises";
import type { Log } from "#platform/shell.ts";
import type { RecordingSession, RecordingSessions } from "./sessions.ts";
import { activeDuration, clampedDuration } from "./recorded-time.ts";

/** A power cut takes no more than this of what was heard, also after the clock was set back. */
const FLUSH_AFTER = 10_000;
/** A day of sound has 700 MB. */
const LARGEST_SOUND = 4 * 1024 ** 3;

export const isCapturing = ({ manifest: { status } }: RecordingSession): boolean =>
  status === "recording" || status === "paused";

/** What a page does with the recording that it captures. */
export class Capture {
  readonly #sessions: RecordingSessions;
  readonly #log: Log;
  readonly #changed: () => void;

  constructor(sessions: RecordingSessions, log: Log, changed: () => void) {
    this.#sessions = sessions;
    this.#log = log;
    this.#changed = changed;
  }

  /**
   * The piece counts once all of it is in the file. Whoever hears of a failure hands over the same one again: it is
   * written where the last whole piece ends, so there is never a hole nor a half piece in between.
   */
  append(session: RecordingSession, piece: Uint8Array): Promise<void> {
    return this.#sessions.withLock(session, async () => {
      const { manifest } = session;
      const capturing = isCapturing(session);
      // The last pieces may come after the end.
      if (!capturing && manifest.status !== "ready") throw new Error("recording is not active");
      if (manifest.bytes + piece.length > LARGEST_SOUND) throw new Error("recording rejected: too-large");
      const durationMs = capturing ? activeDuration(manifest, session.now()) : manifest.durationMs;
      try {
        session.sound ??= {
          file: await open(this.#sessions.files.audio(manifest.sessionId), "r+"),
          flushedAt: Date.now(),
        };
        await writeWhole(session.sound.file, piece, manifest.bytes);
      } catch (error) {
        // The next try begins with a file that is opened anew: the disk may have been away.
        await session.sound?.file.close().catch(() => {});
        delete session.sound;
        session.isOwed = true;
        throw error;
      }
      session.isOwed = false;
      Object.assign(manifest, { bytes: manifest.bytes + piece.length, durationMs });
      if (!capturing) await this.#close(session);
      else if (Math.abs(Date.now() - session.sound.flushedAt) > FLUSH_AFTER) {
        session.sound.flushedAt = Date.now();
        // It is in the file and counts: handed over again, it would be heard twice.
        await session.sound.file.datasync().catch((error: unknown) => this.#sayUnsafe(manifest.sessionId, error));
      }
      await this.#sessions.persistLater(session);
    });
  }

  async setPaused(session: RecordingSession, paused: boolean): Promise<void> {
    await this.#sessions.withLock(session, async () => {
      const { manifest } = session;
      if (!isCapturing(session)) throw new Error("recording is not active");
      const now = session.now();
      if (paused && manifest.status === "recording") manifest.pausedAt = now;
      if (!paused && manifest.status === "paused") {
        manifest.pausedTotalMs += Math.max(0, now - (manifest.pausedAt ?? now));
        delete manifest.pausedAt;
      }
      manifest.status = paused ? "paused" : "recording";
      manifest.durationMs = activeDuration(manifest, now);
      await this.#sessions.persistLater(session);
    });
    this.#changed();
  }

  /** `pageMs` is what the page has counted. */
  async finish(session: RecordingSession, pageMs: number): Promise<void> {
    await this.#sessions.withLock(session, async () => {
      session.capturedBy = undefined;
      if (!isCapturing(session)) return;
      const { manifest } = session;
      const hostMs = activeDuration(manifest, session.now());
      manifest.status = "ready";
      manifest.durationMs = clampedDuration(Number.isFinite(pageMs) ? Math.min(hostMs, pageMs) : hostMs);
      delete manifest.pausedAt;
      await this.#close(session);
      await this.#sessions.persistLater(session);
    });
    this.#changed();
  }

  /** The page is gone in the middle of it. */
  async interrupt(session: RecordingSession): Promise<void> {
    await this.#sessions.withLock(session, async () => {
      session.capturedBy = undefined;
      session.isOwed = false;
      if (!isCapturing(session)) return;
      await this.#close(session);
      await this.#sessions.endInterrupted(session);
    });
    this.#changed();
  }

  #sayUnsafe(sessionId: string, error: unknown): void {
    this.#log("warning", `[meeting-recording] the end of ${sessionId} may not be on the disk yet`, error);
  }

  async #close(session: RecordingSession): Promise<void> {
    const { sound, manifest } = session;
    delete session.sound;
    try {
      // A piece that the disk took only in part isn't counted, and doesn't stay.
      await sound?.file.truncate(manifest.bytes);
      await sound?.file.datasync();
    } catch (error) {
      this.#sayUnsafe(manifest.sessionId, error);
    } finally {
      await sound?.file.close().catch(() => {});
    }
  }
}

/** A disk that is nearly full takes a part and says so only in the answer. */
async function writeWhole(file: FileHandle, piece: Uint8Array, at: number): Promise<void> {
  for (let written = 0; written < piece.length;) {
    const { bytesWritten } = await file.write(piece, written, piece.length - written, at + written);
    if (!bytesWritten) throw new Error("the disk takes nothing more");
    written += bytesWritten;
  }
}
