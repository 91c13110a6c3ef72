import { copyFile, stat, utimes, writeFile } from "node:fs/promises";
import { extname, basename } from "node:path";
import { waitAtMost } from "#shared/within-time.ts";
import { rename } from "#platform/rename.ts";
import type { Caller, Log, Page, Shell } from "#platform/shell.ts";
import { readPiece, recordingCalls } from "#shared/bridge/recording-calls.ts";
import { cut } from "#shared/cut.ts";
import { normalizeMeetingId } from "#shared/meeting-id.ts";
import {
  IMPORTED,
  LONGEST_RECORDING_TITLE,
  RECORDING_TYPE,
  type RecordingSnapshot,
  recordingType,
} from "#shared/recordings.ts";
import type { Handlers } from "../bridge/serve.ts";
import type { Host } from "../host.ts";
import { isSameScope, type RecordingContexts } from "./contexts.ts";
import { probeAudioDurationMs } from "./duration/probe.ts";
import { type Capture, isCapturing } from "./sessions/capture.ts";
import type { GrowingUploads } from "./growing-upload.ts";
import { recordingFilename } from "./sessions/file-names.ts";
import { unfinishedOf } from "./sessions/session-files.ts";
import type { RecordingSession, RecordingSessions } from "./sessions/sessions.ts";
import { waitingOperations } from "./waiting.ts";

/** How long whoever deletes a recording waits for the end of its transfer. */
const CALL_OFF_MS = 10_000;

type Around = {
  shell: Pick<Shell, "dialogs">;
  account: Host["account"];
  sessions: RecordingSessions;
  contexts: RecordingContexts;
  capture: Capture;
  growing: GrowingUploads;
  /** Something is being captured, or isn't any more. */
  changed: () => void;
  log: Log;
};
type Calls = Handlers<(typeof recordingCalls)["members"]>;
export type RecordingOperations = Omit<Calls, "reportPresence" | "reportLevels" | "upload">;

const publicSnapshot = ({ manifest, owner: { deviceSn } }: RecordingSession): RecordingSnapshot => ({
  ...manifest,
  deviceSn,
});
const cutTitle = (title: string) => cut(title, LONGEST_RECORDING_TITLE).toWellFormed();

/** What the recording page asks of the recordings on this computer. */
export function recordingOperations({
  shell,
  account,
  sessions,
  contexts,
  capture,
  growing,
  changed,
  log,
}: Around): RecordingOperations {
  const starting = new Set<string>();
  /** Which page has recorded what. It may still hold pieces that the disk has refused. */
  const recordedBy = new WeakMap<RecordingSession, Page>();

  const sessionFor = async (
    id: unknown,
    { window }: Caller,
    invalid: string,
    isOwn: (session: RecordingSession) => boolean = () => false,
  ): Promise<RecordingSession> => {
    contexts.of(window);
    if (typeof id !== "string") throw new Error(invalid);
    const session = await sessions.load(id);
    if (!contexts.covers(window, session.owner) && !isOwn(session)) throw new Error("recording scope mismatch");
    return session;
  };

  const discard = async (session: RecordingSession): Promise<void> => {
    if (isCapturing(session)) throw new Error("recording is busy");
    if (session.callOff) await waitAtMost(CALL_OFF_MS, session.callOff());
    // It may have come home in the last moment.
    if (!sessions.has(session)) return;
    await growing.forget(session);
    await sessions.withLock(session, async () => {
      if (isCapturing(session) || session.activeUpload) throw new Error("recording is busy");
      await sessions.remove(session);
    });
    changed();
  };

  return {
    ...waitingOperations({ shell, account, sessions, discard }),

    syncContext: (given, caller) => {
      contexts.set(given, caller);
      return true;
    },

    start: async ({ mimeType, title = "" }, { window, page }) => {
      const context = contexts.of(window);
      const scope = JSON.stringify([context.accountId, context.deviceSn]);
      if (starting.has(scope)) throw new Error("a recording is already starting");
      // One that was left by an earlier run is nobody's any more.
      const isActive = (one: RecordingSession) => one.capturedBy && isCapturing(one) && isSameScope(one.owner, context);
      if ([...sessions.known].some(isActive)) throw new Error("a recording is already active");
      starting.add(scope);
      try {
        const type = recordingType(mimeType) ?? RECORDING_TYPE;
        const made = {
          mimeType: type,
          title: cutTitle(title.trim()),
          ending: extname(recordingFilename(type)),
          capturedBy: page,
          fill: async (audio: string) => {
            await writeFile(audio, "", { flag: "wx", mode: 0o600 });
            return {};
          },
        };
        const isWanted = () => contexts.isCurrent(window, context) && !page.life.ended;
        const session = await sessions.create(context, made, isWanted);
        recordedBy.set(session, page);
        page.life.add(() => void capture.interrupt(session));
        changed();
        return publicSnapshot(session);
      } finally {
        starting.delete(scope);
      }
    },

    selectAudio: async (given, replacesAudio, { window }) => {
      const context = contexts.of(window);
      const meetingId = normalizeMeetingId(given);
      if (given !== undefined && !meetingId) throw new Error("invalid recording meeting binding");
      const endings = Object.keys(IMPORTED).map((ending) => ending.slice(1));
      const chosen = await shell.dialogs.choose({ what: "file", kinds: [{ name: "Audio", endings }], parent: window });
      const [path] = chosen;
      if (path === undefined || chosen.length !== 1) return null;
      if (!contexts.isCurrent(window, context)) throw new Error("recording context changed");
      const ending = extname(path).toLowerCase();
      const mimeType = IMPORTED[ending];
      if (!mimeType) throw new Error("unsupported audio format");
      const picked = await stat(path);
      if (!picked.isFile() || !picked.size) throw new Error("invalid audio file");
      const sourceMtime = picked.mtimeMs / 1000;
      // Bound from its first moment: whoever brings recordings home would make a meeting for one that has none.
      const bound = meetingId && { meetingId, ...(replacesAudio && { replacesAudio }) };
      const fill = async (audio: string) => ({ ...(await copySound(path, audio, picked.mtime, log)), ...bound });
      const title = cutTitle(basename(path, extname(path)));
      const made = { mimeType, title, ending, sourceMtime, fill };
      return publicSnapshot(await sessions.create(context, made, () => contexts.isCurrent(window, context)));
    },

    append: async (id, chunk, caller) => {
      // Also when the page has gone on to another device meanwhile.
      const isOwn = (session: RecordingSession) => recordedBy.get(session) === caller.page;
      const session = await sessionFor(id, caller, "invalid recording session", isOwn);
      const piece = readPiece(chunk);
      if (!piece) throw new Error("invalid recording chunk");
      await capture.append(session, piece);
      return publicSnapshot(session);
    },

    setPaused: async (id, paused, caller) => {
      const session = await sessionFor(id, caller, "invalid recording state");
      if (typeof paused !== "boolean") throw new Error("invalid recording state");
      await capture.setPaused(session, paused);
      return publicSnapshot(session);
    },

    finish: async (id, durationMs, caller) => {
      const session = await sessionFor(id, caller, "invalid recording session");
      await capture.finish(session, durationMs ?? Number.NaN);
      return publicSnapshot(session);
    },

    bindMeeting: async (id, given, replaces, replacesAudio, caller) => {
      const meetingId = normalizeMeetingId(given);
      if (!meetingId) throw new Error("invalid recording meeting binding");
      const session = await sessionFor(id, caller, "invalid recording meeting binding");
      await sessions.withLock(session, async () => {
        const { manifest } = session;
        const isReady = (manifest.status === "ready" || manifest.status === "failed") && !session.activeUpload;
        if (!isReady) throw new Error("recording is not ready");
        if (manifest.meetingId === meetingId) return;
        if (manifest.meetingId !== undefined && manifest.meetingId !== replaces)
          throw new Error("recording meeting already bound");
        manifest.meetingId = meetingId;
        if (replacesAudio) manifest.replacesAudio = replacesAudio;
        delete manifest.attachErrorCode;
        await sessions.persist(session);
      });
      return publicSnapshot(session);
    },

    discard: async (id, caller) => {
      await discard(await sessionFor(id, caller, "invalid recording session"));
      return true;
    },

    listRecoverable: async (asked, { window }) => {
      const scope = contexts.lookAt(window, asked);
      const mine = (await sessions.loadAll()).filter(
        (session) => isSameScope(session.owner, scope) && !isCapturing(session),
      );
      const heard: RecordingSession[] = [];
      for (const session of mine) {
        if (session.manifest.bytes > 0 || session.activeUpload) heard.push(session);
        // It was ended before anything was heard.
        else
          await sessions.withLock(session, async () => {
            // Its first piece may have been on its way.
            if (!session.isOwed && !session.manifest.bytes) await sessions.remove(session);
          });
      }
      return heard.toSorted((a, b) => b.owner.startedAt - a.owner.startedAt).map(publicSnapshot);
    },
  };
}

async function copySound(from: string, to: string, changedAt: Date, log: Log) {
  await copyFile(from, unfinishedOf(to));
  await rename(unfinishedOf(to), to);
  const copy = await stat(to);
  if (!copy.isFile() || !copy.size) throw new Error("invalid copied audio file");
  await utimes(to, copy.atime, changedAt).catch((error: NodeJS.ErrnoException) =>
    log("warning", "[meeting-recording] cannot retain source mtime on upload copy:", error.code),
  );
  const sourceDurationMs = await probeAudioDurationMs(to).catch(() => undefined);
  return { bytes: copy.size, ...(sourceDurationMs !== undefined && { sourceDurationMs }) };
}
