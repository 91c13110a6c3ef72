import { expect, test } from "vitest";
import type { RecordingSnapshot } from "#shared/recordings.ts";
import { normalizeMeeting } from "#src/services/local-server/domains/meeting-record.ts";
import { rowsOf } from "./rows.ts";

const at = (day: number, hour: number) => new Date(2026, 4, day, hour).getTime();
const meeting = (id: string, time: number, more = {}) =>
  normalizeMeeting({ id, status: "done", created_at: new Date(time).toISOString(), ...more })!;
const recording = (sessionId: string, startedAt: number, more = {}) =>
  ({ sessionId, startedAt, title: "", clientKey: `key ${sessionId}`, ...more }) as RecordingSnapshot;

test("a recording and its meeting have one row, so has a meeting with its next transcript, and each day has one heading", () => {
  const recordings = [recording("a", at(3, 15)), recording("b", at(2, 9), { meetingId: "m2" })];
  const meetings = [
    meeting("m1", at(3, 10)),
    meeting("m2", at(2, 9), { client_key: "key b" }),
    meeting("m3", at(2, 8)),
    meeting("m3-anew", at(2, 8), { retry_of: "m3" }),
    meeting("m3-once-more", at(2, 8), { retry_of: "m3-anew", status: "transcribing" }),
  ];
  const shown = (query = "") =>
    rowsOf({ active: recording("now", at(3, 18)), recordings, meetings, query }, at(3, 19)).map((row) =>
      row.kind === "day" ? row.date : `${row.kind} ${row.key}${row.kind === "meeting" && row.local ? " here" : ""}`,
    );
  expect(shown()).toEqual([
    "May 3",
    "recording now",
    "local key a",
    "meeting m1",
    "May 2",
    "meeting key b here",
    "meeting m3-anew",
    "meeting m3-once-more",
  ]);
  expect(shown("roof")).toEqual([
    "May 3",
    "meeting m1",
    "May 2",
    "meeting key b here",
    "meeting m3-anew",
    "meeting m3-once-more",
  ]);
});
