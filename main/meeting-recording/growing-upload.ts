import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { posix } from "node:path";
import type { Caller } from "#platform/shell.ts";
import { NasSpaceType } from "#shared/device-files.ts";
import { count, filledText, list, record } from "#shared/readers.ts";
import {
  CLIENT_REFS,
  isAtRest,
  isTerminal,
  SIDECAR_STATUS,
  type SidecarTaskView,
} from "#shared/transfer/sidecar-protocol.ts";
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
import type { RecordingSession, RecordingSessions } from "./sessions/sessions.ts";

const ASK_MS = 10_000;
/** The device reads the whole file for its checksum. */
const ATTACH_MS = 120_000;
/** Without a byte for so long, the recording is sent in one piece instead. */
const STALLED_MS = 60_000;
const RECORDS = "Records";

const { Cancel, Finish } = SIDECAR_STATUS;
const spaces = record({ spaces: list(record({ type: count, path: filledText(4096) })) });

type Around = Pick<Host, "transfers" | "native" | "devices" | "account" | "log"> & { sessions: RecordingSessions };
type From = { caller: Caller; baseUrl?: string | undefined };

/**
 * Recordings leave while they are made, so that little is left to send after their end. The whole recording is still
 * here: whatever goes wrong on this way, it is sent in one piece.
 */
export class GrowingUploads {
  readonly #around: Around;

  constructor(around: Around) {
    this.#around = around;
  }

  /** Begins, or goes on where a token or a way has ended. Answers the task, if there is one. */
  async goOn(session: RecordingSession, line: DeviceLine, from: From): Promise<string | undefined> {
    const { transfers, sessions } = this.#around;
    const { manifest, owner } = session;
    const known = await this.#taskOf(session);
    if (known) return this.#revive(known, line, from);
    if (manifest.taskId !== undefined || !owner.clientKey || !manifest.uploadFilename) return undefined;
    const recordsDir = await recordsFolder(line);
    const lease = await this.#lease(line, from);
    const { id } = await transfers.enqueueGrowingUpload(
      {
        path: sessions.files.audio(manifest.sessionId),
        rel: manifest.uploadFilename,
        targetDir: recordsDir,
        title: manifest.title || manifest.uploadFilename,
        taskKey: owner.clientKey,
        clientRef: CLIENT_REFS.meeting + owner.clientKey,
      },
      lease,
    );
    await sessions.withLock(session, async () => {
      Object.assign(manifest, { uploadMode: "sidecar", taskId: id, recordsDir });
      await sessions.persistLater(session);
    });
    return id;
  }

  /** Sends what is left and gives it to the meeting. Undefined when the recording has to be sent in one piece. */
  async finish(
    session: RecordingSession,
    { meetingId, onProgress, ...line }: DeviceLine & { meetingId: string; onProgress: (fraction: number) => void },
    from: From,
  ): Promise<Record<string, unknown> | undefined> {
    const { transfers, sessions, log } = this.#around;
    const { manifest, owner } = session;
    if (manifest.taskId === undefined) return undefined;
    try {
      const task = await this.#taskOf(session);
      if (!task) return undefined;
      const digest = md5Of(sessions.files.audio(manifest.sessionId));
      // Whoever waits for it hears of its failure.
      digest.catch(() => {});
      if (task.status !== Finish) {
        await transfers.finishUpload(task.id);
        await this.#revive(task, line, from);
        await this.#ended(task.id, line.signal, onProgress);
      }
      const [file] = (await transfers.filesRaw(task.id, 0, 1)).items;
      if (!file?.done || !file.serverPath) throw new Error("the device doesn't say where it is");
      const { serverPath } = file;
      const asked = { path: serverPath, md5: await digest };
      const answer = await askDevice(line, {
        method: "POST",
        path: `${recordPath(meetingId)}/audio-path${sourceQuery(owner)}`,
        timeoutMs: ATTACH_MS,
        json: asked,
      }).catch(async (error: unknown) => {
        // Nobody else knows of it, and it will be sent once more.
        const isRefused = error instanceof MeetingUploadFailure && error.code !== "offline" && error.code !== "auth";
        if (isRefused && posix.dirname(serverPath) === manifest.recordsDir) await deleteFile(line, serverPath);
        throw error;
      });
      await transfers.remove(task.id).catch(() => {});
      return meetingOf(answer);
    } catch (error) {
      if (line.signal.aborted || isFinal(error)) throw error;
      log("info", `[meeting-recording] ${manifest.sessionId} is sent in one piece`, error);
      await this.forget(session);
      return undefined;
    }
  }

  /** What the device has of it is of no use any more. */
  async forget(session: RecordingSession): Promise<void> {
    const { transfers, sessions, log } = this.#around;
    const { manifest } = session;
    const { taskId } = manifest;
    if (taskId === undefined) return;
    try {
      const task = await this.#taskOf(session);
      if (task && !isTerminal(task.status)) await transfers.cancel(taskId);
      await transfers.remove(taskId);
    } catch (error) {
      log("info", "[meeting-recording] a transfer stays in the sidecar's list", error);
    }
    await sessions.withLock(session, async () => {
      for (const name of ["taskId", "uploadMode", "recordsDir"] as const) delete manifest[name];
      await sessions.persistLater(session);
    });
  }

  async #taskOf({ manifest: { taskId } }: RecordingSession): Promise<SidecarTaskView | undefined> {
    if (taskId === undefined) return undefined;
    const { transfers } = this.#around;
    await transfers.ensureStarted();
    const task = transfers.viewOf(taskId);
    return task?.status === Cancel ? undefined : task;
  }

  async #revive(task: SidecarTaskView, line: DeviceLine, from: From): Promise<string> {
    const { transfers } = this.#around;
    const { status } = transfers.viewOf(task.id) ?? task;
    if (!isAtRest(status) || status === Finish) return task.id;
    const lease = await this.#lease(line, from, task.route);
    await transfers.run(status === SIDECAR_STATUS.Pause ? "resume" : "retry", task.id, lease);
    return task.id;
  }

  #lease({ deviceSn, token }: DeviceLine, { caller, baseUrl }: From, bound?: SidecarTaskView["route"]) {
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
        if (!view || isAtRest(view.status)) return settle(new Error(`the transfer ended: ${view?.errorCode}`));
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

/** The same recording in one piece would get the same answer. */
const isFinal = (error: unknown): boolean =>
  error instanceof MeetingUploadFailure && ["auth", "too_long", "storage_full"].includes(error.code);

/** Where the device keeps recordings. Older ones have no place for them. */
async function recordsFolder(line: DeviceLine): Promise<string> {
  const asked = { method: "GET", path: "/api/v1/file/spaces", timeoutMs: ASK_MS };
  const found = spaces(await askDevice(line, asked))?.spaces ?? [];
  const pathOf = (wanted: number) => found.find(({ type }) => type === wanted)?.path.replace(/(.)\/+$/, "$1");
  const own = pathOf(NasSpaceType.Records);
  if (own !== undefined) return own;
  const user = pathOf(NasSpaceType.User);
  if (user === undefined) throw new Error("device Records space unavailable");
  // It answers well, too, when the folder is there.
  const json = { path: user, name: RECORDS };
  await askDevice(line, { method: "POST", path: "/api/v1/file/folder", timeoutMs: ASK_MS, json });
  return posix.join(user, RECORDS);
}

async function deleteFile(line: DeviceLine, path: string): Promise<void> {
  const json = { paths: [path], delete_mod: 1, behavior: "delete" };
  await askDevice(line, { method: "DELETE", path: "/api/v1/file/delete", timeoutMs: ASK_MS, json }).catch(() => {});
}

async function md5Of(path: string): Promise<string> {
  const digest = createHash("md5");
  for await (const piece of createReadStream(path)) digest.update(piece as Buffer);
  return digest.digest("hex");
}
