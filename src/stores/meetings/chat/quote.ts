import { normalizeMeetingId } from "#shared/meeting-id.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import type { QuotedRef } from "#src/utils/chat/timeline/records.ts";
import { formatMeetingPlaybackTime } from "#src/utils/meetings/playback-time.ts";
import { boundedText, jsonRecord, parseMeetingSpeakerNames } from "#src/utils/meetings/transcript/meeting-texts.ts";
import { buildMeetingReportSections } from "#src/utils/meetings/transcript/read-report.ts";

const MAX_QUOTE_TEXT = 20_000;
const MAX_SPEAKERS = 100;
const [LONGEST_SUMMARY, LONGEST_LABEL, LONGEST_TITLE] = [2000, 80, 160];

export type QuoteLabels = { quote: string; bySpeaker: string; untitled: string };

export function parseSpeakerSummaries(json: string): { speaker: string; summary: string }[] {
  return Object.entries(jsonRecord(json) ?? {})
    .slice(0, MAX_SPEAKERS)
    .map(([name, value]) => ({ speaker: boundedText(name, 100), summary: boundedText(value, LONGEST_SUMMARY) }))
    .filter(({ speaker, summary }) => speaker && summary);
}

export const formatMeetingQuoteDuration = formatMeetingPlaybackTime;

/** Older meetings have no summary in words, but a report. */
function reportInShort(meeting: Meeting): string {
  const isTold = ["overview", "speaker_summaries"];
  const lines = buildMeetingReportSections(meeting).flatMap(({ id, title, items }) => {
    const counted = items.filter((item) => item.detail.trim() || (!isTold.includes(id) && item.title.trim()));
    const texts = counted.map((item) => [item.title, item.detail, item.meta].filter(Boolean).join(" — "));
    return counted.length ? [title, ...texts] : [];
  });
  return boundedText(lines.filter(Boolean).join("\n"), MAX_QUOTE_TEXT);
}

/** What an agent is told of the meeting. Undefined when there is nothing to tell yet. */
export function buildMeetingQuote(meeting: Meeting, labels: QuoteLabels): QuotedRef | undefined {
  const meetingId = normalizeMeetingId(meeting.id);
  if (!meetingId) return undefined;
  const title = boundedText(meeting.title, LONGEST_TITLE) || boundedText(labels.untitled, LONGEST_TITLE);
  const lines = [`【${boundedText(labels.quote, LONGEST_LABEL)}】${title}`];
  const overall = boundedText(meeting.summary_overall, MAX_QUOTE_TEXT);
  const bySpeaker = parseSpeakerSummaries(meeting.summary_per_speaker_json);
  const summary = overall || (bySpeaker.length ? "" : reportInShort(meeting));
  if (!summary && !bySpeaker.length) return undefined;
  if (summary) lines.push("", summary);
  if (bySpeaker.length) {
    const names = parseMeetingSpeakerNames(meeting.speaker_names);
    lines.push("", `【${boundedText(labels.bySpeaker, LONGEST_LABEL)}】`);
    lines.push(...bySpeaker.map((one) => `- ${names.get(one.speaker) ?? one.speaker}：${one.summary}`));
  }
  return {
    role: "assistant",
    text: boundedText(lines.join("\n"), MAX_QUOTE_TEXT),
    meetingId,
    meetingTitle: title,
    meetingDuration: formatMeetingQuoteDuration(meeting.duration_sec),
  };
}
