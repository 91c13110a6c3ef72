import { cut } from "#shared/cut.ts";
import { isRecord } from "#shared/readers.ts";
import {
  boundedText,
  firstAppearanceSpeakerOrder,
  jsonList,
  LABEL_CHARS,
  type MeetingTexts,
  type NameOfNumber,
  parseMeetingSpeakerNames,
  speakerNaming,
  speakerNumber,
} from "./meeting-texts.ts";

/** Longest text of the segments that is read at all, most segments, and the longest text of one and of all. */
export type TranscriptLimits = {
  maxJsonChars: number;
  maxSegments: number;
  maxSegmentChars: number;
  maxTranscriptChars: number;
};
export const DISPLAY_TRANSCRIPT_LIMITS: TranscriptLimits = {
  maxJsonChars: 2_000_000,
  maxSegments: 20_000,
  maxSegmentChars: 20_000,
  maxTranscriptChars: 200_000,
};
export const EXPORT_TRANSCRIPT_LIMITS: TranscriptLimits = {
  maxJsonChars: 8_000_000,
  maxSegments: 100_000,
  maxSegmentChars: 200_000,
  maxTranscriptChars: 2_000_000,
};

/** Of one speaker, from one second to another. Without a label nobody knows who speaks. */
export type MeetingTranscriptSegment = {
  speaker: string;
  displayName: string;
  start: number;
  end: number;
  text: string;
};
export type MeetingTranscript = {
  segments: MeetingTranscriptSegment[];
  /** For meetings whose words have no times. */
  fallbackText: string;
  /** Something was cut off or left out. */
  truncated: boolean;
};

type ReadOptions = { limits?: TranscriptLimits; keepSpaces?: boolean; nameless?: NameOfNumber };

/** Who said what, and when. */
export function parseMeetingTranscript(
  { segments_json: json = "", speaker_names, transcript_text }: MeetingTexts,
  { limits = DISPLAY_TRANSCRIPT_LIMITS, keepSpaces = false, nameless = speakerNumber }: ReadOptions = {},
): MeetingTranscript {
  let truncated = false;
  const bounded = (value: unknown, most: number): string => {
    if (typeof value !== "string") return "";
    const trimmed = value.trim();
    const text = keepSpaces && trimmed ? value : trimmed;
    if (text.length <= most) return text;
    truncated = true;
    return cut(text, most);
  };

  let list: unknown[] = [];
  if (json.length > limits.maxJsonChars) truncated = true;
  else if (json) {
    const read = jsonList(json);
    ({ list } = read);
    truncated ||= read.isCut || list.length > limits.maxSegments;
  }
  const rows: MeetingTranscriptSegment[] = [];
  for (const element of list.length > limits.maxSegments ? list.slice(0, limits.maxSegments) : list) {
    if (!isRecord(element)) continue;
    const speaker = boundedText(element["speaker"], LABEL_CHARS);
    const text = bounded(element["text"], limits.maxSegmentChars);
    if (!speaker && !text) continue;
    const start = typeof element["start"] === "number" ? element["start"] : Number.NaN;
    const end = typeof element["end"] === "number" ? element["end"] : start;
    rows.push({ speaker, displayName: "", start, end, text });
  }
  const nameOf = speakerNaming(parseMeetingSpeakerNames(speaker_names), firstAppearanceSpeakerOrder(rows), nameless);
  const segments = rows.filter(({ text }) => text);
  for (const row of segments) {
    row.start = Number.isFinite(row.start) ? Math.max(0, row.start) : 0;
    row.end = Number.isFinite(row.end) ? Math.max(row.start, row.end) : row.start;
    row.displayName = nameOf(row.speaker);
  }
  return { segments, fallbackText: bounded(transcript_text, limits.maxTranscriptChars), truncated };
}

/** Whether there is anything to export. One that the screens show cut still counts. */
export function hasMeetingTranscriptSource({ transcript_text = "", segments_json = "" }: MeetingTexts): boolean {
  if (transcript_text.trim()) return true;
  const json = segments_json.trim();
  if (!json) return false;
  if (json.length > DISPLAY_TRANSCRIPT_LIMITS.maxJsonChars) return json.length <= EXPORT_TRANSCRIPT_LIMITS.maxJsonChars;
  return jsonList(json).list.some((one) => isRecord(one) && typeof one["text"] === "string" && one["text"].trim());
}
