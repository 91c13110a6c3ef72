import { createHash, randomUUID } from "node:crypto";
import { createReadStream } from "node:fs";
import { posix } from "node:path";
import type { Caller, Log } from "#platform/shell.ts";
import { NasSpaceType } from "#shared/device-files.ts";
import { InTurn } from "#shared/in-turn.ts";
import { count, filledText, list, record } from "#shared/readers.ts";
import { isSoundAt, type MeetingSidecarUploadErrorCode, type RecordingManifest } from "#shared/recordings.ts";
import {
  CLIENT_REFS,
  isAtRest,
  isTerminal,
  SIDECAR_STATUS,
  type SidecarTaskView,
} from "#shared/transfer/sidecar-protocol.ts";
import { trimEnd } from "#shared/trim-end.ts";
import { unlessAborted } from "#shared/unless-aborted.ts";
import type { Host } from "../host.ts";
import type { TaskRouteLease } from "../transfer-tasks/route-leases.ts";
import { prepareSidecarTaskRoute } from "../transfer-tasks/transfer-routes.ts";
import {
  askDevice,
  type DeviceLine,
  meetingOf,
  MeetingUploadFailure,
  recordPath,
  sourceQuery,
} from "./direct-upload.ts";
import { uploadNameOf } from "./sessions/file-names.ts";
import type { RecordingSession, RecordingSessions } from "./sessions/sessions.ts";

const ASK_MS = 10_000;
const STAGE_MS = 5000;
/** The device reads the whole file for its checksum. */
const ATTACH_MS = 120_000;
/** Whoever waits for the last byte gives up then, and looks again later; the transfer goes on. */
const STALLED_MS = 180_000;
/** How often sound that has arrived damaged is sent once more. */
const MOST_RETRIES = 2;
const RECORDS = "Records";
/** What a device answers when it takes no sound from where the file lies. */
const PATH_NOT_ALLOWED = 97_003;

const { Cancel, Finish, Pause } = SIDECAR_STATUS;
const spaces = record({ spaces: list(record({ type: count, path: filledText(4096) })) });

type Around = Pick<Host, "transfers" | "native" | "devices" | "account" | "log"> & { sessions: RecordingSessions };

/**
 * Recordings leave while they are made, so that little is left to send after their end, and whatever interrupts them,
 * they go on behind the last byte that the device has. What is kept of that in the manifest outlives this process.
 */
export class GrowingUploads {
  readonly #around: Around;
  readonly #beginning = new InTurn();

  constructor(around: Around) {
    this.#around = around;
  }

  /** Begins, or goes on where a token or a way has ended. Answers the transfer. */
  goOn(session: RecordingSession, line: DeviceLine, from: Caller): Promise<string> {
    return this.#beginning.run(session.owner.sessionId, () => this.#goOn(session, line, from));
  }

  async #goOn(session: RecordingSession, line: DeviceLine, from: Caller): Promise<string> {
    const { transfers, sessions } = this.#around;
    // It may have come home, or was deleted, while this one waited.
    if (!sessions.has(session)) throw deleted();
    const { manifest, owner } = session;
    const known = await this.#taskOf(session);
    if (known) return this.#revive(known, line, from);
    const recordsDir = await recordsFolder(line, this.#around.log);
    const lease = await this.#lease(line, from);
    // The device may have taken its time, and the user has deleted the recording.
    if (!sessions.has(session)) {
      lease.dispose();
      throw deleted();
    }
    const rel = uploadNameOf(manifest);
    const taskKey = manifest.uploadKey ?? owner.clientKey ?? owner.sessionId;
    const { checksumRetries, recordsDir: formerDir } = manifest;
    const { id } = await transfers.enqueueGrowingUpload(
      {
        path: sessions.files.audio(manifest.sessionId),
        rel,
        targetDir: recordsDir,
        title: manifest.title || rel,
        taskKey,
        // A transfer is known by it: one that sends the sound once more is another one.
        clientRef: CLIENT_REFS.meeting + taskKey + (checksumRetries ? `:r${checksumRetries}` : ""),
        // Only its own file, which has arrived damaged. In another folder that name is somebody else's.
        ...(checksumRetries && formerDir === recordsDir && { conflictPolicy: "overwrite" }),
      },
      lease,
    );
    await this.#keep(session, { uploadMode: "sidecar", taskId: id, recordsDir, uploadFilename: rel });
    if (!sessions.has(session)) {
      // Whoever has deleted it didn't know of the transfer yet.
      await this.forget(session);
      throw deleted();
    }
    return id;
  }

  /** Sends what is left and gives it to the meeting. After a failure the next try goes on where this one has ended. */
  async finish(
    session: RecordingSession,
    { meetingId, onProgress, ...line }: DeviceLine & { meetingId: string; onProgress: (fraction: number) => void },
    from: Caller,
  ): Promise<Record<string, unknown>> {
    const { sessions } = this.#around;
    const { manifest, owner } = session;
    let stage: Promise<void> | undefined;
    let wasGone = false;
    try {
      for (;;) {
        const size = await sessions.files.audioSize(manifest.sessionId).catch(() => undefined);
        if (!size?.bytes) throw new MeetingUploadFailure("source_missing", "local recording copy missing");
        await this.#leaveFormerFolder(session, line);
        const digest = md5Of(sessions.files.audio(manifest.sessionId));
        // Whoever waits for it hears of its failure.
        digest.catch(() => {});
        if (manifest.serverPath === undefined) stage ??= this.#tellStage(line, meetingId, "uploading");
        const path = manifest.serverPath ?? (await this.#bring(session, line, from, onProgress));
        const md5 = await digest;
        await stage;
        onProgress(1);
        try {
          const attached = await askDevice(line, {
            method: "POST",
            path: `${recordPath(meetingId)}/audio-path${sourceQuery(owner)}`,
            timeoutMs: ATTACH_MS,
            json: { path, md5 },
          });
          return await this.#arrived(session, meetingOf(attached));
        } catch (error) {
          if (!isRefusal(error)) throw error;
          const meeting = await meetingAt(line, meetingId);
          const heard = meeting?.["audio_path"];
          // An earlier try had given it the sound, and only the answer was lost. The sound that it replaces may be called alike.
          if (meeting && heard !== manifest.replacesAudio && isSoundAt(heard, path))
            return await this.#arrived(session, meeting);
          if (meeting && !wasGone && !(await isThere(line, path))) {
            wasGone = true;
            await this.forget(session);
          } else await this.#afterRefusal(session, line, path, error);
        }
      }
    } catch (error) {
      if (stage && !line.signal.aborted) void stage.then(() => this.#tellStage(line, meetingId, "pending_upload"));
      if (error instanceof MeetingUploadFailure) throw error;
      // Whatever was in the way on this computer, what the device has stays there.
      throw new MeetingUploadFailure("offline", (error as Error).message);
    }
  }

  /** The transfer ends here, and another one would begin with the first byte. */
  async forget(session: RecordingSession): Promise<void> {
    const { transfers, log } = this.#around;
    const { taskId } = session.manifest;
    if (taskId === undefined) return;
    try {
      const task = await this.#taskOf(session);
      if (task && !isTerminal(task.status)) await transfers.cancel(taskId);
      await transfers.remove(taskId);
    } catch (error) {
      log("info", "[meeting-recording] a transfer stays in the sidecar's list", error);
    }
    await this.#keep(session, {
      taskId: undefined,
      uploadMode: undefined,
      recordsDir: undefined,
      serverPath: undefined,
      // The device would answer for the former one with what it has of it.
      uploadKey: randomUUID(),
    });
  }

  /** For the user's other computers. */
  async #tellStage(line: DeviceLine, meetingId: string, stage: "uploading" | "pending_upload"): Promise<void> {
    const asked = {
      method: "PATCH",
      path: recordPath(meetingId),
      timeoutMs: STAGE_MS,
      json: { processing_stage: stage },
    };
    await askDevice(line, asked).catch((error: unknown) =>
      this.#around.log("info", `[meeting-recording] processing_stage=${stage} skipped:`, error),
    );
  }

  async #arrived({ manifest }: RecordingSession, meeting: Record<string, unknown>): Promise<Record<string, unknown>> {
    if (manifest.taskId !== undefined) await this.#around.transfers.remove(manifest.taskId).catch(() => {});
    return meeting;
  }

  /**
   * Throws what the device has said, unless the sound is worth another try. What lies there stays for the next one, which
   * then only attaches it.
   */
  async #afterRefusal(
    session: RecordingSession,
    line: DeviceLine,
    path: string,
    refusal: MeetingUploadFailure,
  ): Promise<void> {
    const { manifest } = session;
    const { recordsDir, checksumRetries = 0 } = manifest;
    if (refusal.code === "checksum_failed") {
      // As it lies there it would be refused for ever.
      await this.forget(session);
      const isLast = checksumRetries >= MOST_RETRIES;
      await this.#keep(session, {
        checksumRetries: isLast ? undefined : checksumRetries + 1,
        uploadFilename: posix.basename(path),
        recordsDir: posix.dirname(path),
      });
      if (isLast) throw refusal;
      this.#around.log("info", `[meeting-recording] ${manifest.sessionId} has arrived damaged and is sent once more`);
      return;
    }
    const { status, code } = refusal.answer ?? {};
    // Only then does the device have no use for it, and nobody else knows of it.
    if (status === 422 && code !== PATH_NOT_ALLOWED && posix.dirname(path) === recordsDir) {
      await deleteFile(line, path);
      if (!(await isThere(line, path).catch(() => true))) await this.forget(session);
    }
    throw refusal;
  }

  /** Brings what the device lacks, and answers where the file lies there. */
  async #bring(
    session: RecordingSession,
    line: DeviceLine,
    from: Caller,
    onProgress: (fraction: number) => void,
  ): Promise<string> {
    const { transfers } = this.#around;
    const begun = transfers.ensureStarted().then(
      () => this.goOn(session, line, from),
      // It has nothing to do with the device.
      (error: Error) => Promise.reject(new MeetingUploadFailure("unavailable", error.message)),
    );
    // What began it while it was recorded may wait for the device. Whoever calls it off doesn't.
    const taskId = await unlessAborted(begun, line.signal, (reason) => reason as Error);
    if (transfers.viewOf(taskId)?.status !== Finish) {
      await transfers.finishUpload(taskId);
      await this.#ended(taskId, line.signal, onProgress).catch(async (error: unknown) => {
        // What the device doesn't want as it is may be taken from the beginning, when the user tries again.
        if (error instanceof MeetingUploadFailure && error.code === "rejected") await this.forget(session);
        throw error;
      });
    }
    const [file] = (await transfers.filesRaw(taskId, 0, 1)).items;
    if (!file?.done || !file.serverPath) throw new Error("the device doesn't say where it is");
    await this.#keep(session, { serverPath: file.serverPath });
    return file.serverPath;
  }

  /** A device can lay its recordings elsewhere, and takes none from where they were. */
  async #leaveFormerFolder(session: RecordingSession, line: DeviceLine): Promise<void> {
    const { log } = this.#around;
    const { recordsDir } = session.manifest;
    if (recordsDir === undefined) return;
    const now = await recordsFolder(line, log).catch((error: unknown) => {
      log("info", "[meeting-recording] Records root check skipped:", error);
      return recordsDir;
    });
    if (now !== recordsDir) await this.forget(session);
  }

  async #keep(
    session: RecordingSession,
    changes: { [K in keyof RecordingManifest]?: RecordingManifest[K] | undefined },
  ) {
    const { sessions } = this.#around;
    await sessions.withLock(session, async () => {
      Object.assign(session.manifest, changes);
      // What was deleted stays deleted.
      if (sessions.has(session)) await sessions.persistLater(session);
    });
  }

  async #taskOf({ manifest: { taskId } }: RecordingSession): Promise<SidecarTaskView | undefined> {
    if (taskId === undefined) return undefined;
    const { transfers } = this.#around;
    await transfers.ensureStarted();
    const task = transfers.viewOf(taskId);
    return task?.status === Cancel ? undefined : task;
  }

  async #revive(task: SidecarTaskView, line: DeviceLine, from: Caller): Promise<string> {
    const { transfers } = this.#around;
    const { status } = transfers.viewOf(task.id) ?? task;
    if (!isAtRest(status) || status === Finish) return task.id;
    const lease = await this.#lease(line, from, task.route);
    await transfers.run(status === Pause ? "resume" : "retry", task.id, lease);
    return task.id;
  }

  #lease({ device, deviceSn, token }: DeviceLine, caller: Caller, bound?: SidecarTaskView["route"]) {
    const baseUrl = device?.pool.selected?.baseUrl;
    const context = { deviceSn, accessToken: token, ...(baseUrl && { baseUrl }) };
    return prepareSidecarTaskRoute(this.#around, caller, context, "upload", bound) satisfies Promise<TaskRouteLease>;
  }

  /** Waits for the last byte. */
  #ended(taskId: string, signal: AbortSignal, onProgress: (fraction: number) => void): Promise<void> {
    const { transfers } = this.#around;
    return new Promise((resolve, reject) => {
      let timer: NodeJS.Timeout | undefined;
      let sent = -1;
      const settle = (error?: Error) => {
        clearTimeout(timer);
        off();
        signal.removeEventListener("abort", aborted);
        if (error) reject(error);
        else resolve();
      };
      const aborted = () => settle(signal.reason as Error);
      const look = () => {
        const view = transfers.viewOf(taskId);
        if (view?.status === Finish) return settle();
        if (!view || isAtRest(view.status)) return settle(failureOf(view));
        if (view.completeSize === sent) return undefined;
        sent = view.completeSize;
        clearTimeout(timer);
        timer = setTimeout(() => settle(new Error("no byte moves")), STALLED_MS);
        if (view.totalSize) onProgress(Math.min(0.99, sent / view.totalSize));
        return undefined;
      };
      const off = transfers.onViewUpdated((_, { id }) => {
        if (id === taskId) look();
      });
      signal.addEventListener("abort", aborted, { once: true });
      if (signal.aborted) aborted();
      else look();
    });
  }
}

/** It has said no to the sound itself. */
const isRefusal = (error: unknown): error is MeetingUploadFailure =>
  error instanceof MeetingUploadFailure &&
  error.answer !== undefined &&
  error.code !== "offline" &&
  error.code !== "auth";

const deleted = () => new Error("the recording isn't here any more");

const FAULTS: Readonly<Record<string, MeetingSidecarUploadErrorCode>> = {
  UNAUTHORIZED: "auth",
  NETWORK_ERROR: "offline",
  NO_SESSION: "offline",
  SOURCE_NOT_FOUND: "source_missing",
  SOURCE_EMPTY: "source_missing",
  62028: "storage_full",
};
/** Answers of a device that has too much to do, or starts anew. */
const PASSING_STATUS = /^(5\d\d|408|425|429)$/;

/** Why a transfer rests before its end. One that was paused, or is gone, goes on with the next try. */
function failureOf(view: SidecarTaskView | undefined): MeetingUploadFailure {
  const code = view?.status === Pause ? "" : (view?.errorCode ?? "");
  const isPassing = code === "" || PASSING_STATUS.test(code);
  return new MeetingUploadFailure(isPassing ? "offline" : (FAULTS[code] ?? "rejected"), `the transfer ended: ${code}`);
}

/** Where the device keeps recordings. Older ones have no place for them. */
async function recordsFolder(line: DeviceLine, log: Log): Promise<string> {
  const asked = { method: "GET", path: "/api/v1/file/spaces", timeoutMs: ASK_MS };
  const found = spaces(await askDevice(line, asked))?.spaces ?? [];
  const pathOf = (wanted: number) => {
    const path = found.find(({ type }) => type === wanted)?.path;
    return path && (trimEnd(path, "/") || "/");
  };
  const own = pathOf(NasSpaceType.Records);
  if (own !== undefined) return own;
  const user = pathOf(NasSpaceType.User);
  if (user === undefined) throw new Error("device Records space unavailable");
  // It answers well, too, when the folder is there.
  const json = { path: user, name: RECORDS };
  await askDevice(line, { method: "POST", path: "/api/v1/file/folder", timeoutMs: ASK_MS, json }).catch(
    (error: unknown) => log("info", "[meeting-recording] Records precreate skipped:", error),
  );
  return posix.join(user, RECORDS);
}

async function deleteFile(line: DeviceLine, path: string): Promise<void> {
  const json = { paths: [path], delete_mod: 1, behavior: "delete" };
  await askDevice(line, { method: "DELETE", path: "/api/v1/file/delete", timeoutMs: ASK_MS, json }).catch(() => {});
}

/** What a device answers; undefined when it says that there is no such thing. */
async function ifThere(line: DeviceLine, asked: { method: string; path: string; json?: object }) {
  return askDevice(line, { ...asked, timeoutMs: ASK_MS }).catch((error: unknown) => {
    if (error instanceof MeetingUploadFailure && error.answer?.status === 404) return undefined;
    throw error;
  });
}

async function meetingAt(line: DeviceLine, meetingId: string): Promise<Record<string, unknown> | undefined> {
  const found = await ifThere(line, { method: "GET", path: recordPath(meetingId) });
  return found && meetingOf(found);
}

const isThere = async (line: DeviceLine, path: string): Promise<boolean> =>
  (await ifThere(line, { method: "POST", path: "/api/v1/file/detail", json: { path } })) !== undefined;

async function md5Of(path: string): Promise<string> {
  const digest = createHash("md5");
  for await (const piece of createReadStream(path)) digest.update(piece as Buffer);
  return digest.digest("hex");
}
