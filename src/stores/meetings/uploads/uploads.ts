import { importsUnderWay } from "#src/services/tracking/recordings.ts";
import { isSoundAt, type RecordingSnapshot } from "#shared/recordings.ts";
import { getCurrentResolvedLanguage } from "#src/i18n/index.ts";
import { isNotFound } from "#src/services/device-files/file-errors.ts";
import { LocalHttpError, LocalServerError } from "#src/services/local-server/errors.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { makeConnectionGuard, useConnectionStore } from "#src/stores/connection/index.ts";
import { afterTime } from "#src/utils/after-time.ts";
import { desktop } from "#src/utils/desktop.ts";
import { oneAtATime } from "#src/utils/one-at-a-time.ts";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { wayHome } from "../recorder/context.ts";
import { refreshRecordings, showRecording, tellOfWaiting } from "../recorder/recordings.ts";
import { mayBeDiscarded, useMeetingRecorder } from "../recorder/state.ts";
import { isUnwritten } from "../recorder/unwritten.ts";
import { meetingList } from "../list/list.ts";
import { tellAbandoned } from "./abandoned.ts";
import { classifyMeetingSyncFailure, classOfUploadCode, type SyncFailure } from "./failure-class.ts";
import { type Refused, useMeetingUploads as store } from "./state.ts";
import { without } from "#src/utils/without.ts";

/** After the last one, that one repeats. */
const RETRY_DELAYS_S = [5, 15, 30, 60, 120, 300];

class Refusal extends Error {
  readonly reason: Refused;

  constructor(reason: Refused) {
    super(reason);
    this.reason = reason;
  }
}
class Passing extends Error {
  readonly reason: "offline" | "auth";

  constructor(reason: "offline" | "auth") {
    super(reason);
    this.reason = reason;
  }
}

/** Each ends when it is called. */
const timers = new Map<string, () => void>();
/** What the user has asked for although it was refused before. */
const wished = new Set<string>();

const isGone = (error: unknown): boolean =>
  (error instanceof LocalServerError || error instanceof LocalHttpError) && error.httpStatus === 404;

/** Whether a meeting's sound is this recording. Its user may have given it another one, at another computer. */
async function isSoundOf(
  client: LocalServerClient,
  recording: RecordingSnapshot,
  { id, duration_sec: seconds }: Meeting,
  path: string,
) {
  const { serverPath, bytes, sentTo, sourceDurationMs, durationMs } = recording;
  if (serverPath !== undefined && isSoundAt(path, serverPath)) return true;
  const found = await client.getFileDetail(path).catch((error: unknown) => {
    if (!isNotFound(error)) throw error;
  });
  if (found?.size === bytes) return true;
  if (!found || sentTo !== id) return false;
  // The answer was lost, and the device may keep it in another format. Once it has listened to it, the length tells.
  if (!seconds) throw new Passing("offline");
  return Math.abs(seconds - (sourceDurationMs ?? durationMs) / 1000) <= 1;
}

/** The meeting that gets the sound, or the one that has it already. */
async function meetingFor(client: LocalServerClient, recording: RecordingSnapshot, isWish: boolean) {
  const { meetingId, clientKey, title, startedAt, sessionId, replacesAudio = "" } = recording;
  let isTaken = false;
  if (meetingId !== undefined) {
    try {
      const meeting = await client.getMeeting(meetingId);
      const { audio_path } = meeting;
      if (!audio_path || audio_path === replacesAudio) return { wants: meeting };
      if (await isSoundOf(client, recording, meeting, audio_path)) return { has: meeting };
      isTaken = true;
    } catch (error) {
      if (!isGone(error)) throw error;
      // Somebody has deleted it. Only the user knows whether the recording was meant, too.
      if (!isWish) throw new Refusal("meeting_gone");
    }
  }
  const wants = await client.createMeeting({
    title,
    title_source: title ? "manual" : "auto",
    summary_lang: getCurrentResolvedLanguage(),
    // By the first key the device knows the meeting that has another sound now.
    client_key: isTaken ? sessionId : clientKey,
    started_at: Math.floor(startedAt / 1000),
  });
  // Its answer was lost once, and the sound has come since.
  if (wants.audio_path) {
    if (await isSoundOf(client, recording, wants, wants.audio_path)) return { has: wants };
    throw new Refusal("rejected");
  }
  const bound = await desktop()?.recordings?.bindMeeting?.(sessionId, wants.id, meetingId);
  // From here on both are one row of the list, and go together.
  if (bound) showRecording(bound);
  return { wants };
}

/** Whether the device takes a recording in pieces. Fails for one that is longer than it takes. */
async function isTakenInPieces(client: LocalServerClient, { durationMs, sourceDurationMs }: RecordingSnapshot) {
  const { max_audio_duration_sec: limit, stream_upload } = await client
    .getMeetingCapabilities()
    .catch((error: unknown) => {
      // Older devices don't tell, and refuse it themselves.
      if (!isGone(error)) throw error;
      return { max_audio_duration_sec: undefined, stream_upload: false };
    });
  if (limit !== undefined && (sourceDurationMs ?? durationMs) > limit * 1000) throw new Refusal("too_long");
  return stream_upload;
}

async function send(recording: RecordingSnapshot, isWish: boolean): Promise<Meeting> {
  const client = wayHome(recording);
  const recordings = desktop()?.recordings;
  const sendFile = recordings?.upload;
  if (!client || !sendFile) throw new Passing("offline");
  const isOver = makeConnectionGuard(client.deviceSn);
  const isResumable = await isTakenInPieces(client, recording);
  const { has, wants } = await meetingFor(client, recording, isWish);
  if (has) {
    await recordings.discard?.(recording.sessionId);
    return has;
  }
  meetingList.put(wants);
  const sendSound = async () => {
    await client.ensureAuth();
    const token = client.getAuthToken();
    if (isOver() || !token) throw new Passing(token ? "offline" : "auth");
    return sendFile({ sessionId: recording.sessionId, meetingId: wants.id, token, isResumable });
  };
  let result = await sendSound();
  if (!result.ok && result.code === "auth") {
    // The token has ended on the way. Whatever is read next brings another one, unless the user has to sign in.
    await client.getDeviceInfo();
    result = await sendSound();
  }
  if (result.ok) {
    const meeting = { ...wants, status: "transcribing" as const, ...(result.meeting as Partial<Meeting>) };
    importsUnderWay.get(recording.sessionId)?.(meeting);
    importsUnderWay.delete(recording.sessionId);
    return meeting;
  }
  const kind = classOfUploadCode(result.code);
  if (kind === "rejected") throw new Refusal(result.code);
  throw new Passing(kind);
}

function retryLater(recording: RecordingSnapshot, reason: "offline" | "auth"): void {
  const { sessionId } = recording;
  const attempt = (store.getState().retries[sessionId]?.attempt ?? 0) + 1;
  const delay = RETRY_DELAYS_S[Math.min(attempt, RETRY_DELAYS_S.length) - 1] ?? 0;
  const dueAt = Date.now() + delay * 1000;
  store.setState(({ retries }) => ({ retries: { ...retries, [sessionId]: { attempt, dueAt, reason } } }));
  timers.get(sessionId)?.();
  timers.set(
    sessionId,
    afterTime(delay * 1000, () => {
      timers.delete(sessionId);
      // Its device had gone just before its end, and nobody knew yet.
      const isNew = attempt === 1 && useMeetingRecorder.getState().parts.includes(sessionId);
      if (isNew && !wayHome(recording)) tellOfWaiting(recording);
      bringHome("");
    }),
  );
}

function settle(sessionId: string): void {
  timers.get(sessionId)?.();
  timers.delete(sessionId);
  wished.delete(sessionId);
  store.setState(({ retries, refused }) => ({
    retries: without(retries, sessionId),
    refused: without(refused, sessionId),
  }));
}

async function upload(recording: RecordingSnapshot): Promise<void> {
  const { sessionId } = recording;
  const isWish = wished.delete(sessionId);
  store.setState(({ running, refused }) => ({
    running: { ...running, [sessionId]: 0 },
    refused: without(refused, sessionId),
  }));
  try {
    const meeting = await send(recording, isWish);
    settle(sessionId);
    meetingList.put(meeting);
  } catch (error) {
    const kind: SyncFailure =
      error instanceof Refusal
        ? "rejected"
        : error instanceof Passing
          ? error.reason
          : classifyMeetingSyncFailure(error);
    console.warn(`[meeting] a recording wasn't uploaded (${kind}):`, error);
    if (kind !== "rejected") retryLater(recording, kind);
    else {
      settle(sessionId);
      const reason = error instanceof Refusal ? error.reason : "rejected";
      store.setState(({ refused }) => ({ refused: { ...refused, [sessionId]: reason } }));
      if (reason === "source_missing") {
        const { recoverable } = useMeetingRecorder.getState();
        // It may have got its meeting only now.
        const bound = recoverable?.find((one) => one.sessionId === sessionId) ?? recording;
        void tellAbandoned(bound, "client_source_unreadable");
      }
    }
  } finally {
    store.setState(({ running }) => ({ running: without(running, sessionId) }));
    await refreshRecordings();
  }
}

const isWaiting = ({ sessionId, attachErrorCode }: RecordingSnapshot): boolean =>
  !isUnwritten(sessionId) &&
  (wished.has(sessionId) ||
    (attachErrorCode === undefined &&
      !timers.has(sessionId) &&
      !mayBeDiscarded(sessionId) &&
      store.getState().refused[sessionId] === undefined));

/** Sends what waits, the oldest first and one after the other. */
const bringHome = oneAtATime(async () => {
  const done = new Set<string>();
  for (;;) {
    const { recoverable } = useMeetingRecorder.getState();
    const next = recoverable?.findLast((one) => !done.has(one.sessionId) && isWaiting(one) && wayHome(one));
    if (!next) return;
    done.add(next.sessionId);
    // One connection is as fast as several, and the first recording is there sooner.
    await upload(next);
  }
});

/** The user wants it sent now, whatever was in the way. */
export function uploadNow(sessionId: string): void {
  timers.get(sessionId)?.();
  timers.delete(sessionId);
  wished.add(sessionId);
  bringHome("");
}

/** Recordings go home by themselves as soon as there is a way. */
export function startUploads(): void {
  desktop()?.recordings?.onUploadProgress?.(({ sessionId, fraction }) => {
    store.setState(({ running }) => (sessionId in running ? { running: { ...running, [sessionId]: fraction } } : {}));
  });
  useMeetingRecorder.subscribe(({ recoverable }, before) => {
    if (recoverable !== before.recoverable) bringHome("");
  });
  useConnectionStore.subscribe(({ phase, result }, before) => {
    // A device that comes back to where it was keeps its connection.
    const isBack = phase === "connected" && before.phase !== "connected";
    if (!result || (result === before.result && !isBack)) return;
    // Whatever was in the way may be over.
    for (const [sessionId, end] of timers) {
      end();
      timers.delete(sessionId);
    }
    void refreshRecordings().then(() => bringHome(""));
  });
  subscribeSessionEpochBoundary(() => {
    for (const end of timers.values()) end();
    timers.clear();
    wished.clear();
    store.setState({ running: {}, retries: {}, refused: {} });
  });
  bringHome("");
}
