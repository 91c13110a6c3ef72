import { isRecord } from "#shared/readers.ts";
import { uiLocale, useTranslation } from "#src/i18n/profile.ts";

const LONGEST_MS = 30_000;
const MOST_CHARS = 40;

const REASONS = {
  missing_frames: "missingFrames",
  stream_gap: "streamGap",
  camera_offline: "cameraOffline",
  buffer_expired: "bufferExpired",
} as const;
type Reason = (typeof REASONS)[keyof typeof REASONS];

export type EvidenceWindow = {
  start: number;
  end: number;
  actualStart: number;
  actualEnd: number;
  incomplete: boolean;
  reason: `notifications.cameraWindow.${Reason}`;
};

const isKnown = (code: unknown): code is keyof typeof REASONS =>
  typeof code === "string" && Object.hasOwn(REASONS, code);

/** The time that a camera's event was looked at, and the part of it of which there are pictures. */
export function parseCameraEvidenceWindow(value: unknown): EvidenceWindow | undefined {
  if (!isRecord(value)) return undefined;
  const times = [value["requested_start"], value["requested_end"], value["actual_start"], value["actual_end"]].map(
    (time) => (typeof time === "string" && time.length <= MOST_CHARS ? Date.parse(time) : Number.NaN),
  );
  const [start = 0, end = 0, actualStart = 0, actualEnd = 0] = times;
  const isSound = end > start && end - start <= LONGEST_MS && actualEnd >= actualStart;
  if (times.some(Number.isNaN) || !isSound || actualStart < start || actualEnd > end) return undefined;
  const code = value["incomplete_reason"];
  const incomplete = actualStart !== start || actualEnd !== end || Boolean(code);
  const reason = REASONS[isKnown(code) ? code : "missing_frames"];
  return { start, end, actualStart, actualEnd, incomplete, reason: `notifications.cameraWindow.${reason}` };
}

export function CameraEvidenceWindow({ value }: { value: unknown }) {
  const { t } = useTranslation("profile");
  const window = parseCameraEvidenceWindow(value);
  if (!window) return null;
  // Its day stands with the event.
  const time = (at: number) => new Date(at).toLocaleTimeString(uiLocale(), { timeStyle: "medium" });
  const { start, end, actualStart, actualEnd, incomplete, reason } = window;
  return (
    <div className="text-footnote text-tertiary">
      <p>{t("notifications.cameraWindow.requested", { start: time(start), end: time(end) })}</p>
      <p>{t("notifications.cameraWindow.actual", { start: time(actualStart), end: time(actualEnd) })}</p>
      {incomplete && <p>{t(reason)}</p>}
    </div>
  );
}
