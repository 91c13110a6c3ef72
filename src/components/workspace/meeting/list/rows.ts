import type { RecordingSnapshot } from "#shared/recordings.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import { searchFor } from "#src/utils/search-words.ts";
import { dayOf } from "./meeting-times.ts";

export type ListRow =
  | { kind: "day"; key: string; date: string; weekday: string }
  | { kind: "recording"; key: string; at: number }
  | { kind: "local"; key: string; at: number; recording: RecordingSnapshot }
  | { kind: "meeting"; key: string; at: number; meeting: Meeting; local: RecordingSnapshot | undefined };
type DatedRow = Exclude<ListRow, { kind: "day" }>;

type Given = {
  active: RecordingSnapshot | null;
  recordings: readonly RecordingSnapshot[];
  meetings: readonly Meeting[];
  /** While the user searches, what is on this computer alone has to fit, too. */
  query: string;
};

/** All that the list shows, the newest first: what is recorded now, what waits on this computer, and the device's meetings. */
export function rowsOf({ active, recordings, meetings, query }: Given, now = Date.now()): ListRow[] {
  const listed = new Set(meetings.map(({ id }) => id));
  // What was transcribed anew stands there once.
  const replaced = new Set(meetings.map(({ status, retry_of }) => (status === "done" ? retry_of : undefined)));
  const byMeeting = new Map(recordings.map((recording) => [recording.meetingId, recording]));
  const fits = searchFor(query);
  const rowOf = (meeting: Meeting) => ({
    kind: "meeting" as const,
    // The row stays the same while its recording becomes a meeting.
    key: meeting.client_key ?? meeting.id,
    at: Date.parse(meeting.created_at),
    meeting,
    local: byMeeting.get(meeting.id),
  });
  const rows: DatedRow[] = [
    ...(active && !query.trim() ? [{ kind: "recording" as const, key: active.sessionId, at: active.startedAt }] : []),
    ...recordings
      .filter(({ meetingId, title }) => !listed.has(meetingId ?? "") && fits(title))
      .map((recording) => ({
        kind: "local" as const,
        key: recording.clientKey ?? recording.sessionId,
        at: recording.startedAt,
        recording,
      })),
    ...meetings.filter(({ id }) => !replaced.has(id)).map(rowOf),
  ].toSorted((a, b) => (b.at || 0) - (a.at || 0));
  let day = "";
  return rows.flatMap((row): ListRow[] => {
    const { key, date, weekday } = Number.isNaN(row.at)
      ? { key: "unknown", date: "", weekday: "" }
      : dayOf(row.at, now);
    if (key === day) return [row];
    day = key;
    return [{ kind: "day", key: `day ${key}`, date, weekday }, row];
  });
}
