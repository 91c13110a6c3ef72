import { isRecord, readJson } from "#shared/readers.ts";

const LONGEST_REPORT = 2 * 1024 * 1024;
const LONGEST_PATH = 4096;
const LONGEST_CONTEXT_MS = 30_000;
const MOST_SHEETS = 8;
const MOST_FRAMES = 4;

const REPORT = /^\/(?:[^/]+\/)*output\/[^/]+\/camera-[0-9a-f]{32}-events\.json$/;
const SHEET = /^camera-[\w-]+\.jpg$/;

export type CameraSheet = { path: string; bytes: number; frameTimes: string[]; cells: number[]; cellCount: 4 | 8 };
export type CameraEvent = { id: string; at: string; context: Record<string, unknown>; sheets: CameraSheet[] };
export type CameraReport = { events: CameraEvent[]; complete: boolean };

/** Whether a camera's report may stand at this path. */
export function isCameraReportPath(path: string): boolean {
  // oxlint-disable-next-line no-control-regex -- a path with such characters is none of the device's own
  if (path.length > LONGEST_PATH || /[%\\\u0000-\u001f]/.test(path) || !REPORT.test(path)) return false;
  return !path.split("/").some((segment) => segment === "." || segment === "..");
}

/** A time that names its day; what else a browser would take for one isn't. */
function timeOf(value: unknown): number {
  return typeof value === "string" && /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}/.test(value) ? Date.parse(value) : Number.NaN;
}

/** What the camera of a home saw, if all of the report is in order. */
export function parseCameraReport(path: string, raw: string): CameraReport | undefined {
  if (raw.length > LONGEST_REPORT || !isCameraReportPath(path)) return undefined;
  const folder = path.slice(0, path.lastIndexOf("/") + 1);
  return readJson(raw, (report) => {
    if (!isRecord(report)) return undefined;
    const { events, created_events: count, analysis_complete: complete } = report;
    if (!Array.isArray(events) || !events.length || count !== events.length || typeof complete !== "boolean")
      return undefined;
    const read = events.map((event) => eventOf(event, folder));
    return read.every((event) => event !== undefined) ? { events: read, complete } : undefined;
  });
}

function eventOf(event: unknown, folder: string): CameraEvent | undefined {
  if (!isRecord(event) || !isRecord(event["sample_context"])) return undefined;
  const { event_id: id, occurred_at: at, sample_context: context } = event;
  if (typeof id !== "string" || id.length > 128 || typeof at !== "string" || Number.isNaN(timeOf(at))) return undefined;
  const { kind, requested_start: start, requested_end: end, sheets } = context;
  const [from, to] = [timeOf(start), timeOf(end)];
  if (kind !== "sampled_context" || !(to > from && to - from <= LONGEST_CONTEXT_MS)) return undefined;
  if (!Array.isArray(sheets) || sheets.length > MOST_SHEETS) return undefined;
  const read = sheets.map((sheet) => sheetOf(sheet, folder, from, to));
  if (!read.every((sheet) => sheet !== undefined)) return undefined;
  return { id, at, context, sheets: read };
}

function sheetOf(sheet: unknown, folder: string, from: number, to: number): CameraSheet | undefined {
  if (!isRecord(sheet)) return undefined;
  const { path, bytes, cell_count: cellCount = 4, frame_times: times, cell_indices: cells } = sheet;
  if (typeof path !== "string" || path.length > LONGEST_PATH || !path.startsWith(folder)) return undefined;
  if (!SHEET.test(path.slice(folder.length)) || !Number.isSafeInteger(bytes) || Number(bytes) <= 0) return undefined;
  if (cellCount !== 4 && cellCount !== 8) return undefined;
  if (!Array.isArray(times) || !Array.isArray(cells) || times.length !== cells.length) return undefined;
  if (times.length < 1 || times.length > MOST_FRAMES) return undefined;
  let [lastCell, lastTime] = [-1, from];
  for (const [at, cell] of cells.entries()) {
    const time = timeOf(times[at]);
    if (!Number.isInteger(cell) || cell <= lastCell || cell >= cellCount || !(time >= lastTime && time <= to))
      return undefined;
    [lastCell, lastTime] = [cell as number, time];
  }
  return { path, bytes: Number(bytes), frameTimes: times as string[], cells: cells as number[], cellCount };
}
