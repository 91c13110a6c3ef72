import type { Caller, Log } from "#platform/shell.ts";
import type { recordingCalls, UploadResult } from "#shared/bridge/recording-calls.ts";
import type { MeetingSidecarUploadErrorCode } from "#shared/recordings.ts";
import type { Events, Handlers } from "../bridge/serve.ts";
import type { Host } from "../host.ts";
import { isSameScope, type RecordingContexts } from "./contexts.ts";
import { MeetingUploadFailure, sendSound } from "./direct-upload.ts";
import type { GrowingUploads } from "./growing-upload.ts";
import { isCapturing } from "./sessions/capture.ts";
import type { RecordingSession, RecordingSessions } from "./sessions/sessions.ts";

type Calls = (typeof recordingCalls)["members"];
type UploadRequest = Parameters<Handlers<Calls>["upload"]>[0];
type Around = Pick<Host, "devices" | "account"> & {
  sessions: RecordingSessions;
  contexts: RecordingContexts;
  growing: GrowingUploads;
  log: Log;
};

/** These end by themselves, so the recording only waits. All others need the user. */
const PASSING: ReadonlySet<MeetingSidecarUploadErrorCode> = new Set(["offline", "auth", "busy"]);
/** A page hears of each per cent once. */
const STEPS = 100;

/** Lets a recording leave while it is made. */
export function streamOperation({ sessions, contexts, growing, devices, account, log }: Around) {
  return async ({ sessionId, token }: { sessionId: string; token: string }, caller: Caller): Promise<string | null> => {
    const session = await sessions.load(sessionId);
    const { owner } = session;
    const scope = account.captureDesktopAccountScope();
    if (!isSameScope(owner, contexts.of(caller.window))) throw new Error("recording scope mismatch");
    if (!isCapturing(session) || scope?.ownerId !== owner.accountId) return null;
    const ends = new AbortController();
    const off = scope.subscribe(() => ends.abort(new Error("recording account scope changed")));
    const line = { device: devices.get(owner.deviceSn), deviceSn: owner.deviceSn, token, signal: ends.signal };
    try {
      return await growing.goOn(session, line, caller);
    } catch (error) {
      log("info", "[meeting-recording] stream upload not started, recording continues locally:", error);
      return null;
    } finally {
      off();
    }
  };
}

/** Brings recordings home. Each is sent once at a time, and only for the account that has made it. */
export function uploadOperation(
  { sessions, contexts, growing, devices, account, log }: Around,
  tell: () => Events<Calls>["onUploadProgress"],
): Handlers<Calls>["upload"] {
  const upload = async (
    session: RecordingSession,
    { meetingId, token, isResumable }: UploadRequest,
    ends: AbortController,
    caller: Caller,
  ) => {
    const { window } = caller;
    const { owner, manifest } = session;
    const scope = account.captureDesktopAccountScope();
    if (scope?.ownerId !== owner.accountId) throw new MeetingUploadFailure("auth", "recording account scope changed");
    const off = scope.subscribe(() => ends.abort(new MeetingUploadFailure("auth", "recording account scope changed")));
    let told = -1;
    try {
      const sent = {
        device: devices.get(owner.deviceSn),
        deviceSn: owner.deviceSn,
        meetingId,
        token,
        signal: ends.signal,
        onProgress: (fraction: number) => {
          const step = Math.floor(fraction * STEPS);
          if (step === told || window.closed) return;
          told = step;
          tell()({ sessionId: manifest.sessionId, meetingId, fraction }, window);
        },
      };
      if (!isResumable) return await sendSound(session, sessions, sent);
      return await growing.finish(session, sent, caller);
    } finally {
      off();
    }
  };

  return async (request, caller): Promise<UploadResult> => {
    const { sessionId, meetingId } = request;
    const session = await sessions.load(sessionId);
    if (!contexts.covers(caller.window, session.owner)) throw new Error("recording scope mismatch");
    const { manifest } = session;
    if (session.activeUpload || isCapturing(session)) return { ok: false, code: "busy", message: "recording is busy" };
    if (manifest.meetingId !== meetingId) throw new Error("invalid recording upload");
    const ends = new AbortController();
    const over = Promise.withResolvers<void>();
    session.activeUpload = true;
    session.callOff = () => {
      ends.abort(new MeetingUploadFailure("rejected", "upload wait aborted: recording discarded"));
      return over.promise;
    };
    await sessions.withLock(session, async () => {
      manifest.status = "uploading";
      delete manifest.attachErrorCode;
      if (!request.isResumable) manifest.sentTo = meetingId;
      await sessions.persistLater(session);
    });
    try {
      const meeting = await upload(session, request, ends, caller);
      session.activeUpload = false;
      await sessions.withLock(session, () => sessions.remove(session));
      return { ok: true, meeting };
    } catch (error) {
      const failure =
        error instanceof MeetingUploadFailure ? error : new MeetingUploadFailure("rejected", String(error));
      log("warning", `[meeting-recording] ${sessionId} wasn't uploaded: ${failure.code}`, failure.message);
      session.activeUpload = false;
      await sessions.withLock(session, async () => {
        const isPassing = PASSING.has(failure.code);
        // The next start of the application may mend that.
        const isOver = !isPassing && failure.code !== "unavailable";
        manifest.status = isOver ? "failed" : "ready";
        manifest.error = failure.message.slice(0, 300);
        // With it the recording isn't sent again by itself, also after a restart.
        if (isOver) manifest.attachErrorCode = failure.code.toUpperCase();
        await sessions.persistLater(session);
      });
      return { ok: false, code: failure.code, message: failure.message };
    } finally {
      delete session.callOff;
      over.resolve();
    }
  };
}
