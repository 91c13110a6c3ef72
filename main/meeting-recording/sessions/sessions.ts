import { randomUUID } from "node:crypto";
import type { FileHandle } from "node:fs/promises";
import type { Log, Page } from "#platform/shell.ts";
import { InTurn } from "#shared/in-turn.ts";
import {
  type RecordingContext,
  type RecordingManifest,
  recordingManifest,
  type RecordingOwner,
  recordingOwner,
} from "#shared/recordings.ts";
import { writeJsonAtomic } from "../../files/atomic-file.ts";
import { recordFileName } from "./file-names.ts";
import type { OwedWrites } from "../../life/owed-writes.ts";
import { clampedDuration, clockOfSound } from "./recorded-time.ts";
import { SessionFiles } from "./session-files.ts";

/** A recording of this computer, as this run of the host knows it. */
export type RecordingSession = {
  readonly owner: RecordingOwner;
  readonly manifest: RecordingManifest;
  readonly now: () => number;
  /** The page that captures into it. */
  capturedBy: Page | undefined;
  /** The disk has refused a piece, which its page will hand over again. */
  isOwed?: boolean;
  /** While it is on its way to its meeting. */
  activeUpload: boolean;
  /** Ends that, and settles when nothing of it runs any more. */
  callOff?: () => Promise<void>;
  /** Open while it is captured. */
  sound?: { file: FileHandle; flushedAt: number };
};

export type NewSession = {
  mimeType: RecordingManifest["mimeType"];
  title: string;
  ending: string;
  capturedBy?: Page;
  sourceMtime?: number;
  /** Brings the sound that is there already, and tells what is known of it. */
  fill: (audio: string) => Promise<Partial<RecordingManifest>>;
};

/** Every recording in its folder. What is in memory is the truth; each change goes to the disk at once. */
export class RecordingSessions {
  readonly files: SessionFiles;
  readonly #log: Log;
  readonly #owedWrites: Pick<OwedWrites, "owe">;
  readonly #sessions = new Map<string, RecordingSession>();
  readonly #loading = new Map<string, Promise<RecordingSession>>();
  readonly #inTurn = new InTurn();

  constructor(folder: string, log: Log, owedWrites: Pick<OwedWrites, "owe">) {
    this.#owedWrites = owedWrites;
    this.files = new SessionFiles(folder);
    this.#log = log;
  }

  get known(): Iterable<RecordingSession> {
    return this.#sessions.values();
  }

  has(session: RecordingSession): boolean {
    return this.#sessions.get(session.owner.sessionId) === session;
  }

  /** Steps of one recording run one after the other, whatever becomes of each. */
  withLock<T>({ owner }: RecordingSession, step: () => Promise<T>): Promise<T> {
    return this.#inTurn.run(owner.sessionId, step);
  }

  async create({ accountId, deviceSn, agentId }: RecordingContext, made: NewSession, isWanted: () => boolean) {
    const sessionId = randomUUID();
    const startedAt = Date.now();
    const now = clockOfSound(startedAt);
    const { mimeType, title, capturedBy } = made;
    const both = { sessionId, startedAt, mimeType, title, clientKey: randomUUID() };
    const owner: RecordingOwner = {
      ...(made.sourceMtime !== undefined && { sourceMtime: made.sourceMtime }),
      ...both,
      accountId,
      deviceSn,
      ...(agentId !== undefined && { agentId }),
    };
    await this.files.create(sessionId);
    try {
      const manifest: RecordingManifest = {
        ...both,
        status: capturedBy ? "recording" : "ready",
        durationMs: 0,
        pausedTotalMs: 0,
        bytes: 0,
        uploadFilename: recordFileName(title, made.ending, startedAt),
        ...(await made.fill(this.files.audio(sessionId))),
      };
      await writeJsonAtomic(this.files.owner(sessionId), owner);
      await writeJsonAtomic(this.files.manifest(sessionId), manifest);
      if (!isWanted()) throw new Error("recording context changed");
      const session: RecordingSession = { owner, manifest, now, capturedBy, activeUpload: false };
      this.#sessions.set(sessionId, session);
      return session;
    } catch (error) {
      await this.files.remove(sessionId).catch(() => {});
      throw error;
    }
  }

  load(id: string): Promise<RecordingSession> {
    const known = this.#sessions.get(id);
    if (known) return Promise.resolve(known);
    const loading =
      this.#loading.get(id) ??
      this.#fromDisk(id)
        .then((session) => {
          this.#sessions.set(id, session);
          return session;
        })
        .finally(() => this.#loading.delete(id));
    this.#loading.set(id, loading);
    return loading;
  }

  /** All that can be loaded, the oldest first. What can't be read stays where it is. */
  async loadAll(): Promise<RecordingSession[]> {
    const loaded: RecordingSession[] = [];
    for (const id of await this.files.list()) {
      const session = await this.load(id).catch(() => undefined);
      if (session) loaded.push(session);
    }
    return loaded;
  }

  async persist({ manifest }: RecordingSession): Promise<void> {
    await writeJsonAtomic(this.files.manifest(manifest.sessionId), manifest);
  }

  /** For a change that holds although it can't be written now. It reaches the disk as soon as there is room. */
  async persistLater(session: RecordingSession): Promise<void> {
    const { sessionId } = session.owner;
    await this.persist(session).catch((error: unknown) =>
      this.#owedWrites.owe(`recording ${sessionId}`, error, async () => this.has(session) && this.persist(session)),
    );
  }

  async remove(session: RecordingSession): Promise<void> {
    const { sessionId } = session.owner;
    this.#sessions.delete(sessionId);
    await session.sound?.file.close().catch(() => {});
    delete session.sound;
    await this.files
      .remove(sessionId)
      .catch((error: unknown) =>
        this.#owedWrites.owe(`recording ${sessionId}`, error, () => this.files.remove(sessionId)),
      );
  }

  async #fromDisk(id: string): Promise<RecordingSession> {
    const { files } = this;
    if (files.isDiscarded(id)) throw new Error("the recording was deleted");
    // Its first files are being written, and would be taken for what a killed run has left.
    if (files.isMade(id)) throw new Error("the recording isn't whole yet");
    const owner = await files.read(files.owner(id), recordingOwner);
    if (owner?.sessionId !== id) throw new Error("invalid recording owner");
    const stored = await files.read(files.manifest(id), recordingManifest).catch(() => undefined);
    const usable = stored && belongsTo(stored, owner) ? stored : undefined;
    if (owner.clientKey === undefined) {
      owner.clientKey = usable?.clientKey ?? randomUUID();
      await this.#backfill("owner", id, () => writeJsonAtomic(files.owner(id), owner));
    }
    const manifest = usable ?? (await this.#recovered(owner));
    const session: RecordingSession = { owner, manifest, now: Date.now, capturedBy: undefined, activeUpload: false };
    if (!usable) await this.persistLater(session);
    else if (manifest.clientKey !== owner.clientKey) {
      manifest.clientKey = owner.clientKey;
      await this.#backfill("manifest", id, () => this.persist(session));
    }
    // A piece that comes after the end may have reached the disk in the application's last moment, and its count not.
    const sound = await files.audioSize(id).catch(() => undefined);
    manifest.bytes = Math.max(manifest.bytes, sound?.bytes ?? 0);
    // The application ended in the middle of it.
    if (manifest.status === "uploading") manifest.status = "ready";
    if (manifest.status === "recording" || manifest.status === "paused") await this.endInterrupted(session);
    return session;
  }

  /** Nobody ends what was captured when the page or the computer went away. What was heard until then is whole. */
  async endInterrupted(session: RecordingSession): Promise<void> {
    const { manifest } = session;
    const size = await this.files.audioSize(manifest.sessionId).catch(() => undefined);
    Object.assign(manifest, { status: "ready", interruptedAt: Date.now(), bytes: size?.bytes ?? manifest.bytes });
    delete manifest.pausedAt;
    await this.persistLater(session);
  }

  async #recovered(owner: RecordingOwner): Promise<RecordingManifest> {
    const { sessionId, startedAt, mimeType, title, clientKey } = owner;
    const sound = await this.files.audioSize(sessionId);
    if (!sound?.bytes) throw new Error("recording cannot be recovered");
    return {
      sessionId,
      status: "ready",
      startedAt,
      durationMs: clampedDuration(Math.min(Date.now(), sound.changedAt) - startedAt),
      pausedTotalMs: 0,
      bytes: sound.bytes,
      mimeType,
      title,
      ...(clientKey !== undefined && { clientKey }),
      error: "recording metadata recovered",
    };
  }

  async #backfill(record: "owner" | "manifest", id: string, write: () => Promise<void>): Promise<void> {
    await write().catch((error: unknown) =>
      this.#log(
        "warning",
        `[meeting-recording] client_key backfill skipped (${record}.json write failed): ${id}`,
        error,
      ),
    );
  }
}

const belongsTo = (manifest: RecordingManifest, owner: RecordingOwner): boolean =>
  manifest.sessionId === owner.sessionId &&
  manifest.startedAt === owner.startedAt &&
  manifest.mimeType === owner.mimeType &&
  manifest.title === owner.title &&
  (manifest.pausedAt ?? manifest.startedAt) >= manifest.startedAt;
