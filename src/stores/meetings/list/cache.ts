import { constant, count, flag, isRecord, list, mapped, record, text } from "#shared/readers.ts";
import { type Meeting, normalizeMeeting } from "#src/services/local-server/domains/meeting-record.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

const MOST_ROWS = 50;
const MAX_CACHE_ENTRIES = 8;

const entry = record({
  version: constant(1),
  ownerSub: text(768),
  deviceSn: text(64),
  rows: mapped(list(normalizeMeeting), (rows) => rows.slice(0, MOST_ROWS)),
  chronological: flag,
  updatedAt: count,
});

const entries = () => {
  const stored = storage.getObject(STORAGE_KEYS.meetingListByOwnerDevice);
  return list(entry, MAX_CACHE_ENTRIES)(isRecord(stored) ? stored["entries"] : undefined) ?? [];
};
const isOf = (deviceSn: string) => (one: { ownerSub: string; deviceSn: string }) =>
  one.ownerSub === tokenStorage.getUserSub() && one.deviceSn === deviceSn;

/** The first meetings of a device, as they were last, so that the page has them at once. */
export const readMeetingListCache = (deviceSn: string): Meeting[] | undefined => entries().find(isOf(deviceSn))?.rows;

/** Without what was said: it is long, and belongs to the device. */
const slim = (meeting: Meeting): Meeting => ({
  ...meeting,
  transcript_text: "",
  segments_json: "",
  speaker_names: "",
  summary_overall: "",
  summary_per_speaker_json: "",
  report_json: undefined as never,
});

export function writeMeetingListCache(deviceSn: string, meetings: readonly Meeting[]): void {
  const ownerSub = tokenStorage.getUserSub();
  if (ownerSub === undefined) return;
  const rows = meetings.slice(0, MOST_ROWS).map(slim);
  const mine = { version: 1 as const, ownerSub, deviceSn, rows, chronological: true, updatedAt: Date.now() };
  const others = entries().filter((one) => !isOf(deviceSn)(one));
  storage.keep(STORAGE_KEYS.meetingListByOwnerDevice, {
    version: 1,
    entries: [mine, ...others].slice(0, MAX_CACHE_ENTRIES),
  });
}
