import type { MeetingTexts, NameOfNumber } from "../transcript/meeting-texts.ts";
import { parseMeetingSpeakerTrackSource } from "../transcript/read-report.ts";
import { EXPORT_TRANSCRIPT_LIMITS, parseMeetingTranscript } from "../transcript/read-transcript.ts";
import { meetingExportLocalDate } from "./file-names.ts";

const HOUR = 3600;

export type ExportedMeeting = MeetingTexts & { title: string; created_at: string; duration_sec: number };
export type TranscriptLabels = {
  untitled: string;
  nameless: NameOfNumber;
  line: (parts: { time: string; speaker: string; text: string }) => string;
  speakerCount: (count: number) => string;
};

export function fmtTranscriptTime(value: number, withHours = false): string {
  const seconds = Number.isFinite(value) ? Math.max(0, Math.floor(value)) : 0;
  const two = (part: number) => String(part).padStart(2, "0");
  const short = `${two(Math.floor(seconds / 60) % 60)}:${two(seconds % 60)}`;
  return withHours || seconds >= HOUR ? `${two(Math.floor(seconds / HOUR))}:${short}` : short;
}

const singleLine = (text: string): string => text.replace(/\s+/g, " ").trim();

export function metaLine(meeting: ExportedMeeting, { speakerCount }: Pick<TranscriptLabels, "speakerCount">): string {
  const { segments } = parseMeetingSpeakerTrackSource(meeting);
  const speakers = new Set(segments.flatMap(({ speaker, text }) => (text ? speaker : [])));
  const { duration_sec: duration } = meeting;
  const parts = [
    meetingExportLocalDate(meeting.created_at),
    Number.isFinite(duration) && duration > 0 ? fmtTranscriptTime(duration) : "",
    speakers.size ? speakerCount(speakers.size) : "",
  ];
  return parts.filter(Boolean).join(" · ");
}

/** Everything that was said, line by line. Undefined when nothing is written down. */
export function buildMeetingTranscriptText(meeting: ExportedMeeting, labels: TranscriptLabels): string | undefined {
  const { segments, fallbackText } = parseMeetingTranscript(meeting, {
    limits: EXPORT_TRANSCRIPT_LIMITS,
    nameless: labels.nameless,
  });
  const rows = segments.map((row) => ({ ...row, text: singleLine(row.text) })).filter(({ text }) => text);
  const withHours = meeting.duration_sec >= HOUR || rows.some(({ end }) => end >= HOUR);
  const lines = rows.map(({ start, displayName, text }) => {
    const time = fmtTranscriptTime(start, withHours);
    const speaker = singleLine(displayName);
    return speaker ? labels.line({ time, speaker, text }) : `[${time}] ${text}`;
  });
  if (!lines.length && fallbackText) lines.push(fallbackText.replace(/\r\n?/g, "\n"));
  if (!lines.length) return undefined;
  const head = [singleLine(meeting.title) || labels.untitled, metaLine(meeting, labels)].filter(Boolean);
  return [...head, "", ...lines, ""].join("\n");
}
