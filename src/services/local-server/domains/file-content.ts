import { BoundedMap } from "#shared/bounded-map.ts";
import { readJson } from "#shared/readers.ts";
import { isStrangersPage } from "#shared/strangers-page.ts";
import { refusalIn } from "../answer.ts";
import type { LocalServerCore } from "../core.ts";
import { TRUNCATED_HEADER } from "../core.ts";
import { invalidAnswer, LocalServerError } from "../errors.ts";
import { bindDeviceErrorScope, captureDeviceErrorScope } from "../failures/feedback.ts";
import { encodingOf, wholeLines, wholeWideCharacters, wideEncodingOf } from "./file-text.ts";

const FILE_VIEW_MS = 30_000;
const LARGEST_TEXT = 64 * 1024 * 1024;
/** The device's word for a file that it can't show. */
const FILE_VIEW_FAILED = 65_000;
const PASSING: readonly number[] = [408, 503, 504];
const READ_STATUSES = [400, 403, 404, 408, 410, 413, 416, 423, 429, 500, 502, 503, 504];

/** By device and path: only the first window of such a file says that it is one. */
const wideFiles = new BoundedMap<string, ReturnType<typeof wideEncodingOf>>();

export type FileWindow = { offset: number; length: number };
export type FileWindowReport = {
  /** Where the next window begins. */
  nextOffset: number;
  /** The file has been read to its end. */
  complete: boolean;
  /** The device sent the file from its beginning, whatever was asked. */
  rangeIgnored: boolean;
  /** Names this version of the file, where the device tells it. */
  version?: string | undefined;
};

export type FileContentOptions = {
  range?: FileWindow | undefined;
  onRange?: ((report: FileWindowReport) => void) | undefined;
  timeoutMs?: number | undefined;
  maxBytes?: number | undefined;
  signal?: AbortSignal | undefined;
};

/** The text of a file, whole or one window of its bytes. A character at a window's end comes with the next window. */
export async function getFileContent(
  core: LocalServerCore,
  path: string,
  options: FileContentOptions = {},
): Promise<string> {
  const scope = captureDeviceErrorScope(core);
  const { range, onRange } = options;
  requireWindow(range);
  try {
    const response = await view(core, path, options);
    if (range && response.status === 416) {
      onRange?.({ nextOffset: range.offset, complete: true, rangeIgnored: false });
      return "";
    }
    if (!response.ok) throw await viewFailure(response);
    const bytes = new Uint8Array(await response.arrayBuffer());
    // A part of a file is one, whatever stands in it.
    if (!range?.offset && response.status !== 206) requireFile(response, bytes, path);
    if (!range) return new TextDecoder(encodingOf(bytes)).decode(bytes);
    const file = `${core.deviceSn} ${path}`;
    if (range.offset === 0) wideFiles.set(file, wideEncodingOf(bytes));
    const { text, report } = windowText(bytes, response, range, wideFiles.get(file));
    onRange?.(report);
    return text;
  } catch (error) {
    bindDeviceErrorScope(error, scope, isPassing(error));
    throw error;
  }
}

export type FileBytes = {
  bytes: Uint8Array<ArrayBuffer>;
  /** How long the whole file is; undefined where the device doesn't tell. */
  total: number | undefined;
  version: string | undefined;
};

/** A file as it is, whole or one window of it. A file beyond `maxBytes` is refused with status 413. */
export async function getFileBytes(
  core: LocalServerCore,
  path: string,
  options: Omit<FileContentOptions, "onRange"> = {},
): Promise<FileBytes> {
  const scope = captureDeviceErrorScope(core);
  const { range } = options;
  requireWindow(range);
  try {
    const response = await view(core, path, options);
    // An empty file has no part that could be sent.
    if (range?.offset === 0 && response.status === 416)
      return { bytes: new Uint8Array(), total: 0, version: versionOf(response) };
    if (!response.ok) throw await viewFailure(response);
    const bytes = new Uint8Array(await response.arrayBuffer());
    if (response.status !== 206) requireFile(response, bytes, path);
    const isCut = response.headers.has(TRUNCATED_HEADER);
    if (range?.offset && response.status !== 206)
      throw new LocalServerError(FILE_VIEW_FAILED, "file view ignored the byte range of a later window");
    return { bytes, total: totalOf(response) ?? (isCut ? undefined : bytes.length), version: versionOf(response) };
  } catch (error) {
    bindDeviceErrorScope(error, scope, isPassing(error));
    throw error;
  }
}

/** The device's own copy of a picture: no larger than this, and of a kind that browsers draw. */
export async function getPictureCopy(
  core: LocalServerCore,
  path: string,
  pixels: number,
  signal?: AbortSignal,
): Promise<Blob> {
  const response = await read(core, core.getThumbnailUrl(path, pixels), { signal });
  if (!response.ok) throw await viewFailure(response);
  return response.blob();
}

/** How long the file is of which this is a window. */
function totalOf({ headers }: Response): number | undefined {
  const total = /\/(\d+)$/.exec(headers.get("content-range") ?? "")?.[1];
  return total === undefined ? undefined : Number(total);
}

const versionOf = ({ headers }: Response): string | undefined =>
  headers.get("etag") ?? headers.get("last-modified") ?? undefined;

function requireWindow(range: FileWindow | undefined): void {
  if (!range) return;
  const { offset, length } = range;
  if (!Number.isSafeInteger(offset + length) || offset < 0 || length < 1) throw new Error("invalid file window");
}

const view = (core: LocalServerCore, path: string, options: FileContentOptions) =>
  read(core, core.getViewUrl(path), options);

function read(core: LocalServerCore, url: string, options: FileContentOptions): Promise<Response> {
  const { range, signal, timeoutMs = 0, maxBytes = LARGEST_TEXT } = options;
  const address = new URL(url);
  // The token travels in the header; in an address it could end up in a log.
  address.searchParams.delete("token");
  return core.request(address.pathname + address.search, {
    raw: true,
    signal,
    timeoutMs: Math.max(FILE_VIEW_MS, timeoutMs),
    acceptedHttpStatuses: READ_STATUSES,
    maxBytes: range?.length ?? Math.min(maxBytes, LARGEST_TEXT),
    truncateToMaxBytes: range !== undefined,
    ...(range && { headers: { Range: `bytes=${range.offset}-${range.offset + range.length - 1}` } }),
  });
}

async function viewFailure(response: Response): Promise<LocalServerError> {
  const { status } = response;
  const refusal = readJson(await response.text(), (answer) => refusalIn(answer));
  const gatewayCode = status === 503 ? 503 : FILE_VIEW_FAILED;
  return new LocalServerError(refusal?.code ?? gatewayCode, `file view failed: HTTP ${status}`, refusal?.data, status);
}

const isPassing = (error: unknown): boolean =>
  error instanceof LocalServerError &&
  PASSING.includes(error.httpStatus ?? 0) &&
  (error.code === FILE_VIEW_FAILED || PASSING.includes(Number(error.code)));

/** Some failures come with a status of success. Devices name this type for them only, never for a file. */
function requireFile(response: Response, bytes: Uint8Array, path: string): void {
  if (isStrangersPage(path, (name) => response.headers.get(name))) throw invalidAnswer("somebody else answers");
  if (!response.headers.get("content-type")?.startsWith("application/json")) return;
  const refusal = readJson(new TextDecoder().decode(bytes), (answer) => refusalIn(answer, response.status));
  if (refusal) throw refusal;
}

function windowText(
  bytes: Uint8Array,
  response: Response,
  { offset, length }: FileWindow,
  wide: ReturnType<typeof wideEncodingOf>,
) {
  const rangeIgnored = response.status !== 206;
  if (rangeIgnored && offset > 0)
    throw new LocalServerError(FILE_VIEW_FAILED, "file view ignored the byte range of a later window");
  const total = totalOf(response) ?? Number.NaN;
  const complete = rangeIgnored
    ? !response.headers.has(TRUNCATED_HEADER)
    : bytes.length < length || offset + bytes.length >= total;
  const whole = complete ? bytes : wide ? wholeWideCharacters(bytes, wide) : completeUtf8Prefix(bytes);
  const encoding = wide ?? encodingOf(whole);
  const kept = complete || wide || encoding === "utf-8" ? whole : wholeLines(bytes);
  // Only at a file's beginning the mark isn't part of its text.
  const text = new TextDecoder(encoding, { ignoreBOM: offset > 0 }).decode(kept);
  return { text, report: { nextOffset: offset + kept.length, complete, rangeIgnored, version: versionOf(response) } };
}

/** The bytes without a character at their end that is cut. Never empty, so that reading goes on. */
export function completeUtf8Prefix(bytes: Uint8Array): Uint8Array {
  let lead = bytes.length - 1;
  while (lead > 0 && bytes.length - lead <= 3 && isContinuation(bytes[lead])) lead--;
  const first = bytes[lead] ?? 0;
  if (isContinuation(first) || lead <= 0) return bytes;
  const length = first >= 0xf0 ? 4 : first >= 0xe0 ? 3 : first >= 0xc0 ? 2 : 1;
  return bytes.length - lead >= length ? bytes : bytes.subarray(0, lead);
}

const isContinuation = (byte = 0): boolean => (byte & 0xc0) === 0x80;
