import type { MeetingVoiceCandidate } from "#src/services/local-server/domains/voice-records.ts";
import { speakerLabelOf } from "#src/services/meetings/speakers/speaker-names.ts";
import { type MeetingTexts, type NameOfNumber, speakerNaming } from "#src/utils/meetings/transcript/meeting-texts.ts";
import { parseMeetingSpeakerTrackSource } from "#src/utils/meetings/transcript/read-report.ts";
import {
  mergeGloballyAdjacentSpeakerIntervals,
  type MeetingSpeakerInterval,
} from "#src/utils/meetings/transcript/speaker-intervals.ts";
import { normalizedSummary } from "#src/utils/meetings/transcript/speaker-tracks.ts";

export type VoiceStatus = "saved" | "suggested" | "ignored" | "skipped" | "none";

/** One speaker of a meeting: name, stretches, summary, and what is known of the voice. */
export type MeetingSpeakerTrack = {
  speaker: string;
  displayName: string;
  /** Given by somebody; else the speaker has a number. */
  hasName: boolean;
  mergedIntervals: readonly MeetingSpeakerInterval[];
  summary?: string;
  summaryPoints?: string[];
  voiceStatus: VoiceStatus;
  personId?: number | undefined;
  personName?: string | undefined;
  suggestedPersonId?: number | undefined;
  suggestedPersonName?: string | undefined;
};

function voiceOf(row: MeetingVoiceCandidate | undefined) {
  if (!row) return { voiceStatus: "none" as const };
  const { status, ignored, applied, person_id, person_name, suggested_person_id, suggested_person_name } = row;
  if (status === "skipped") return { voiceStatus: "skipped" as const };
  if (ignored) return { voiceStatus: "ignored" as const };
  if (applied || person_id !== undefined)
    return { voiceStatus: "saved" as const, personId: person_id, personName: person_name };
  if (suggested_person_id === undefined) return { voiceStatus: "none" as const };
  return {
    voiceStatus: "suggested" as const,
    suggestedPersonId: suggested_person_id,
    suggestedPersonName: suggested_person_name,
  };
}

/** Who spoke, in the order in which they are first heard. */
export function speakerTracks(meeting: MeetingTexts, nameless: NameOfNumber): MeetingSpeakerTrack[] {
  const { segments, names, speakerOrder, summaries } = parseMeetingSpeakerTrackSource(meeting);
  const nameOf = speakerNaming(names, speakerOrder, nameless);
  const spoken = segments.flatMap(({ speaker, start, end, text }) =>
    Number.isFinite(start) && start >= 0 ? { speaker, interval: { start, end: end >= start ? end : start, text } } : [],
  );
  const intervals = mergeGloballyAdjacentSpeakerIntervals(spoken);
  return speakerOrder.map((speaker) => ({
    speaker,
    displayName: nameOf(speaker),
    hasName: names.has(speaker),
    mergedIntervals: intervals.get(speaker) ?? [],
    ...normalizedSummary(summaries.get(speaker)),
    voiceStatus: "none",
  }));
}

export const withVoices = (
  tracks: readonly MeetingSpeakerTrack[],
  rows: readonly MeetingVoiceCandidate[],
): MeetingSpeakerTrack[] =>
  tracks.map((track) => ({
    ...track,
    ...voiceOf(rows.find(({ speaker_label }) => speaker_label === speakerLabelOf(track.speaker))),
  }));
