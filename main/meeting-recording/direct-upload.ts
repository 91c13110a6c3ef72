import { randomUUID } from "node:crypto";
import { createReadStream } from "node:fs";
import { isBareRefusal } from "#shared/bare-refusal.ts";
import type { LocalHttpResult } from "#shared/local-http.ts";
import { isRecord, numeric, plainRecord, readJson } from "#shared/readers.ts";
import type { MeetingSidecarUploadErrorCode } from "#shared/recordings.ts";
import { verifyRoute } from "../device/check-route.ts";
import type { FlowingBody } from "../device/open-http.ts";
import type { RoutedDeviceRequest } from "../device/device-request.ts";
import { sendLocalHttp } from "../device/local-http.ts";
import { type RoutedDevice, sendDeviceRequest } from "../device/send-device-request.ts";
import { uploadNameOf } from "./sessions/file-names.ts";
import type { RecordingSession, RecordingSessions } from "./sessions/sessions.ts";

/** However slow the line is, a recording may take its time as long as something of it leaves. */
const UPLOAD_MS = 24 * 3600_000;
/** The device may read all of it before it answers. */
const QUIET_MS = 5 * 60_000;
const IDENTITY_MS = 5000;
const LONGEST_ANSWER = 16 * 1024 * 1024;

/** Device codes that say why it takes no sound, now or ever. */
const CODES: Record<number, MeetingSidecarUploadErrorCode> = {
  62028: "storage_full",
  62122: "storage_full",
  97004: "checksum_failed",
  97005: "too_long",
};

export class MeetingUploadFailure extends Error {
  readonly code: MeetingSidecarUploadErrorCode;
  /** What the device has answered, if it has. */
  readonly answer: { status: number; code: number } | undefined;

  constructor(code: MeetingSidecarUploadErrorCode, message: string, answer?: { status: number; code: number }) {
    super(message);
    this.name = "MeetingUploadFailure";
    this.code = code;
    this.answer = answer;
  }
}

/** A device, and with whose right it is asked. */
export type DeviceLine = { device: RoutedDevice | undefined; deviceSn: string; token: string; signal: AbortSignal };

type Asked = Pick<RoutedDeviceRequest, "method" | "path" | "timeoutMs"> & {
  json?: object;
  /** Sent as it is read, with its type. */
  flow?: { type: string; body: FlowingBody; onSent: (bytes: number) => void };
};

/** Answers what the device says. Fails with the reason why a recording can't come home. */
export async function askDevice(
  { device, deviceSn, token, signal }: DeviceLine,
  { json, flow, ...asked }: Asked,
): Promise<Record<string, unknown>> {
  if (!device) throw new MeetingUploadFailure("offline", "there is no way to the device");
  const type = flow?.type ?? "application/json";
  const request = {
    ...asked,
    sn: deviceSn,
    requestId: randomUUID(),
    headers: { authorization: `Bearer ${token}`, "content-type": type },
    maxBytes: LONGEST_ANSWER,
    ...(json && { body: JSON.stringify(json) }),
  };
  const result = await sendDeviceRequest(device, undefined, request, signal, async (_, exchange, ends) => {
    // Another machine may have the device's address by now. It must not get the token.
    const expected = { sn: deviceSn, identityKey: device.identityKey };
    await verifyRoute(new URL(exchange.url).origin, expected, ends, { timeoutMs: IDENTITY_MS });
    return sendLocalHttp({ ...exchange, ...(flow && { bodyBlob: flow.body, onSent: flow.onSent }) }, ends);
  }).catch((error: unknown) => {
    if (signal.reason instanceof MeetingUploadFailure) throw signal.reason;
    throw new MeetingUploadFailure("offline", (error as Error).message);
  });
  if (signal.reason instanceof MeetingUploadFailure) throw signal.reason;
  return dataOf(result);
}

export const recordPath = (meetingId: string): string => `/api/v1/file/record/${encodeURIComponent(meetingId)}`;
export const sourceQuery = ({ sourceMtime }: RecordingSession["owner"]): string =>
  sourceMtime ? `?source_mtime=${Math.floor(sourceMtime)}` : "";
/**
 * The device's meeting, in either form of its answers. The recording goes from this computer after that, so whatever else
 * was answered says nothing: the next try finds out what the device has.
 */
export function meetingOf(answer: Record<string, unknown>): Record<string, unknown> {
  const meeting = isRecord(answer["meeting"]) ? answer["meeting"] : answer;
  if (!meeting["id"]) throw new MeetingUploadFailure("offline", "the device hasn't named the meeting");
  return meeting;
}

/** Sends the sound of a recording, read from the disk piece by piece, and answers the device's meeting. */
export async function sendSound(
  session: RecordingSession,
  sessions: RecordingSessions,
  { meetingId, onProgress, ...line }: DeviceLine & { meetingId: string; onProgress: (fraction: number) => void },
): Promise<Record<string, unknown>> {
  const { sessionId, mimeType } = session.manifest;
  const size = (await sessions.files.audioSize(sessionId).catch(() => undefined))?.bytes;
  if (!size) throw new MeetingUploadFailure("source_missing", "local recording copy missing");
  const quiet = new AbortController();
  const watched = { ...line, signal: AbortSignal.any([line.signal, quiet.signal]) };
  const stop = () => quiet.abort(new MeetingUploadFailure("offline", "no byte moves"));
  let timer = setTimeout(stop, QUIET_MS);
  const onSent = (bytes: number) => {
    clearTimeout(timer);
    timer = setTimeout(stop, QUIET_MS);
    onProgress(Math.min(0.99, bytes / form.body.size));
  };
  const form = formOf(uploadNameOf(session.manifest), mimeType, sessions.files.audio(sessionId), size);
  const answer = await askDevice(watched, {
    method: "POST",
    path: `${recordPath(meetingId)}/audio${sourceQuery(session.owner)}`,
    timeoutMs: UPLOAD_MS,
    flow: { ...form, onSent },
  }).finally(() => clearTimeout(timer));
  onProgress(1);
  return meetingOf(answer);
}

/** The one file of a form, as browsers send it. */
function formOf(name: string, type: string, path: string, size: number): { type: string; body: FlowingBody } {
  const boundary = `recording-${randomUUID()}`;
  const plainName = name.slice(-180).replaceAll('"', "%22");
  const head = Buffer.from(
    `--${boundary}\r\nContent-Disposition: form-data; name="file"; filename="${plainName}"\r\nContent-Type: ${type}\r\n\r\n`,
  );
  const tail = Buffer.from(`\r\n--${boundary}--\r\n`);
  return {
    type: `multipart/form-data; boundary=${boundary}`,
    body: {
      size: head.length + size + tail.length,
      async *read() {
        yield head;
        // What is written behind this length meanwhile belongs to nobody.
        yield* createReadStream(path, { end: size - 1 }) as AsyncIterable<Buffer>;
        yield tail;
      },
    },
  };
}

/** What the device says, or why it didn't. */
function dataOf(result: LocalHttpResult): Record<string, unknown> {
  if (!result.ok) throw new MeetingUploadFailure("offline", result.error);
  const { status, body } = result;
  const read = readJson(body || "{}", plainRecord);
  if (status < 300 && (!read || isBareRefusal(read)))
    throw new MeetingUploadFailure("offline", "the device's answer can't be read");
  const answer = read ?? {};
  const data = isRecord(answer["data"]) ? answer["data"] : answer;
  const code = numeric(answer["code"]) ?? (status < 300 ? 200 : status);
  if (status < 300 && (code === 200 || code === 0)) return data;
  const message = typeof answer["msg"] === "string" && answer["msg"] ? answer["msg"] : `HTTP ${status}`;
  const known = CODES[code];
  const said = { status, code };
  if (known) throw new MeetingUploadFailure(known, message, said);
  if (status === 401 || status === 403) throw new MeetingUploadFailure("auth", message, said);
  // It starts anew, or has too much to do.
  if (status >= 500 || status === 408 || status === 429) throw new MeetingUploadFailure("offline", message, said);
  throw new MeetingUploadFailure("rejected", message, said);
}
