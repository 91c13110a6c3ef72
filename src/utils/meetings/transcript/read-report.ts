import { isRecord } from "#shared/readers.ts";
import { DISPLAY_TRANSCRIPT_LIMITS } from "./read-transcript.ts";
import {
  boundedText,
  firstAppearanceSpeakerOrder,
  jsonList,
  jsonRecord,
  LABEL_CHARS,
  MAX_SPEAKERS,
  type MeetingTexts,
  type NameOfNumber,
  parseMeetingSpeakerNames,
  speakerNaming,
  speakerNumber,
} from "./meeting-texts.ts";

const MAX_TRANSCRIPT_CHARS = 200_000;
const MAX_REPORT_ITEMS = 500;
const ITEM_CHARS = 20_000;
const META_CHARS = 500;
const HEADLINE_CHARS = 1000;

/** Its times are as the device wrote them, or not a number. */
export type RawMeetingSegment = { speaker: string; start: number; end: number; text: string };
export type SpeakerSummary = { overview?: string; points?: string[] };
export type MeetingSpeakerTrackSource = {
  segments: RawMeetingSegment[];
  names: Map<string, string>;
  speakerOrder: string[];
  summaries: Map<string, SpeakerSummary>;
};

export type MeetingReportItem = { title: string; detail: string; meta?: string };
export type MeetingReportSection = { id: ReportSectionId; title: string; items: MeetingReportItem[] };
export type ReportSectionId = "overview" | keyof typeof LISTS;

/** The fields of an element that are shown, by the name of its list. */
const LISTS = {
  key_points: { title: "title", detail: "detail" },
  decisions: { title: "content", detail: "reason", meta: "impact" },
  action_items: { title: "task", detail: "owner", meta: "due" },
  risks: { title: "title", detail: "detail", meta: "owner" },
  open_questions: { title: "question", detail: "context" },
  speaker_summaries: { title: "speaker", detail: "summary" },
  timeline: { title: "title", detail: "summary", meta: "time" },
} as const satisfies Record<string, ItemFields>;
type ItemFields = { title: string; detail: string; meta?: string };

export function parseRawMeetingSegments(json: string): RawMeetingSegment[] {
  const { maxJsonChars, maxSegments } = DISPLAY_TRANSCRIPT_LIMITS;
  if (!json || json.length > maxJsonChars) return [];
  return jsonList(json)
    .list.slice(0, maxSegments)
    .flatMap((one) => {
      const speaker = isRecord(one) ? boundedText(one["speaker"], LABEL_CHARS) : "";
      if (!speaker || !isRecord(one)) return [];
      const { start, end, text } = one;
      return {
        speaker,
        start: typeof start === "number" ? start : Number.NaN,
        end: typeof end === "number" ? end : Number.NaN,
        text: boundedText(text, ITEM_CHARS),
      };
    });
}

export function parseLegacySpeakerSummaries(json: string): Map<string, SpeakerSummary> {
  const summaries = new Map<string, SpeakerSummary>();
  for (const [key, value] of Object.entries(jsonRecord(json) ?? {}).slice(0, MAX_SPEAKERS)) {
    const label = boundedText(key, LABEL_CHARS);
    const overview = boundedText(value, MAX_TRANSCRIPT_CHARS);
    if (label && overview) summaries.set(label, { overview });
  }
  return summaries;
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export function structuredSpeakerSummaries(json: string | null | undefined): Map<string, SpeakerSummary> {
  const summaries = new Map<string, SpeakerSummary>();
  for (const one of listOf(jsonRecord(json)?.["speaker_summaries"]).slice(0, MAX_SPEAKERS)) {
    const label = isRecord(one) ? boundedText(one["speaker"], LABEL_CHARS) : "";
    if (!label || !isRecord(one)) continue;
    const overview = boundedText(one["summary"], MAX_TRANSCRIPT_CHARS);
    const points = listOf(one["points"])
      .slice(0, MAX_REPORT_ITEMS)
      .flatMap((point) => boundedText(point, ITEM_CHARS) || []);
    if (overview || points.length)
      summaries.set(label, { ...(overview && { overview }), ...(points.length && { points }) });
  }
  return summaries;
}

/** All that is known of the speakers of a meeting. */
export function parseMeetingSpeakerTrackSource(meeting: MeetingTexts): MeetingSpeakerTrackSource {
  const segments = parseRawMeetingSegments(meeting.segments_json ?? "");
  return {
    segments,
    names: parseMeetingSpeakerNames(meeting.speaker_names),
    speakerOrder: firstAppearanceSpeakerOrder(segments),
    summaries: new Map([
      ...parseLegacySpeakerSummaries(meeting.summary_per_speaker_json ?? ""),
      ...structuredSpeakerSummaries(meeting.report_json),
    ]),
  };
}

/** An element without a title is called by its place in the list. */
export function reportItems(value: unknown, fields: ItemFields): MeetingReportItem[] {
  return listOf(value)
    .slice(0, MAX_REPORT_ITEMS)
    .flatMap((one, at) => {
      if (!isRecord(one)) return [];
      const title = boundedText(one[fields.title], ITEM_CHARS);
      const detail = boundedText(one[fields.detail], ITEM_CHARS);
      const meta = fields.meta ? boundedText(one[fields.meta], META_CHARS) : "";
      return title || detail ? { title: title || String(at + 1), detail, ...(meta && { meta }) } : [];
    });
}

/** The device's report, part by part. Parts without content aren't there. */
export function buildMeetingReportSections(
  meeting: MeetingTexts,
  nameless: NameOfNumber = speakerNumber,
): MeetingReportSection[] {
  const report = jsonRecord(meeting.report_json) ?? {};
  const overview =
    boundedText(report["summary"], MAX_TRANSCRIPT_CHARS) || boundedText(meeting.summary_overall, MAX_TRANSCRIPT_CHARS);
  const headline = boundedText(report["headline"], HEADLINE_CHARS);
  const { segments_json, speaker_names, summary_per_speaker_json } = meeting;
  const hasSpeakers = [segments_json, speaker_names, summary_per_speaker_json].some((text) => text !== undefined);
  const { names, speakerOrder } = parseMeetingSpeakerTrackSource(meeting);
  const told = listOf(report["speaker_summaries"]).map((one) => ({
    speaker: isRecord(one) ? boundedText(one["speaker"], LABEL_CHARS) : "",
    start: Number.NaN,
  }));
  const order = hasSpeakers && speakerOrder.length ? speakerOrder : firstAppearanceSpeakerOrder(told);
  const nameOf = speakerNaming(names, order, nameless);
  const sections = Object.entries(LISTS).map(([id, fields]) => {
    const items = reportItems(report[id], fields);
    const isOfSpeakers = id === "speaker_summaries";
    return {
      id: id as ReportSectionId,
      title: "",
      items: isOfSpeakers ? items.map((item) => ({ ...item, title: nameOf(item.title) })) : items,
    };
  });
  const first = { id: "overview" as const, title: headline, items: [{ title: "", detail: overview }] };
  return [...(overview || headline ? [first] : []), ...sections.filter(({ items }) => items.length > 0)];
}
