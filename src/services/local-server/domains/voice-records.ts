import {
  flag,
  isRecord,
  list,
  mapped,
  nullable,
  oneOf,
  optional,
  or,
  record,
  wordOf,
  type ReadBy,
  type Reader,
} from "#shared/readers.ts";
import { amount, cutText, filledCut, filledWhole, isTrue, maybe, numberedId, rowsOf, words } from "./readers.ts";

const person = { id: numberedId, name: words(50) };

const snippetFields = {
  meeting_id: or(filledWhole(128), ""),
  meeting_title: maybe(160),
  speaker_label: words(80),
  start_sec: amount,
  end_sec: amount,
  text: words(2000),
};
export const voiceSnippet = record({ id: numberedId, person_id: numberedId, ...snippetFields });
/** A few words that somebody said in a meeting. */
export type VoiceSnippet = ReadBy<typeof voiceSnippet>;

const unassigned = record({ id: or(numberedId, 0), person_id: or(numberedId, 0), ...snippetFields });
/** Snippets of speakers that belong to nobody yet. Those without a number get one by their place, below zero. */
const pendingSnippets =
  (most: number): Reader<VoiceSnippet[]> =>
  (value) =>
    Array.isArray(value)
      ? value.slice(0, most).flatMap((one, index) => {
          const snippet = unassigned(one);
          return snippet ? { ...snippet, id: snippet.id || -(index + 1) } : [];
        })
      : [];

const voicePersonFields = {
  ...person,
  summary: maybe(4000),
  meeting_count: amount,
  snippet_count: amount,
  updated_at: maybe(80),
};
export const voicePerson = record(voicePersonFields);
export type VoicePerson = ReadBy<typeof voicePerson>;

const labels: Reader<string[]> = (value) =>
  Array.isArray(value) ? value.slice(0, 50).flatMap((label) => filledCut(80)(label) ?? []) : [];

const meetingWith = (snippets: Reader<VoiceSnippet[]>) =>
  record({
    meeting_id: filledWhole(128),
    meeting_title: maybe(160),
    audio_path: optional(filledWhole(1000)),
    created_at: maybe(80),
    duration_sec: amount,
    speaker_labels: labels,
    snippet_count: amount,
    snippets,
    speakers: optional(
      list(record({ speaker_label: filledCut(80), display_name: maybe(50), snippet_count: amount, snippets }), 50),
    ),
    selectable: isTrue,
  });
const firstSnippets: Reader<VoiceSnippet[]> = or(list(voiceSnippet, 20), []);
export const voicePersonMeeting = meetingWith(firstSnippets);
export type VoicePersonMeeting = ReadBy<typeof voicePersonMeeting>;

const speaker = { meeting_id: filledWhole(128), speaker_label: filledCut(80) };
export const voiceCandidate = record({
  ...speaker,
  status: words(40),
  error: maybe(500),
  ignored: isTrue,
  person_id: optional(numberedId),
  person_name: maybe(50),
  naming_status: optional(oneOf("confirmed", "needs_naming")),
  display_name: maybe(50),
  applied: isTrue,
  suggested_person_id: optional(numberedId),
  suggested_person_name: maybe(50),
  similar_count: optional(mapped(amount, (similar) => similar || undefined)),
});
export type MeetingVoiceCandidate = ReadBy<typeof voiceCandidate>;

export const ignoredSpeaker = record({
  ...speaker,
  meeting_title: maybe(160),
  display_name: words(50),
  snippet_count: amount,
  preview: pendingSnippets(10),
  voice_status: words(40),
});
export type IgnoredSpeaker = ReadBy<typeof ignoredSpeaker>;

export const pendingGroup = record({
  suggested_person: optional(record({ id: numberedId, name: filledCut(50) })),
  member_count: optional(numberedId),
  id: or(filledWhole(128), ""),
  representative: record(speaker),
  meeting_count: amount,
  meetings: or(list(meetingWith(pendingSnippets(20)), 20), []),
});
/** Speakers of several meetings that sound like one unknown person. */
export type PendingVoiceGroup = ReadBy<typeof pendingGroup>;

const jobStatus = wordOf("queued", "running", "done", "failed");
export const voiceReconciliation = record({
  id: or(filledWhole(128), ""),
  // A state that can't be understood must not look like work that goes on.
  status: (value) => (jobStatus(value) === "unknown" ? "failed" : (jobStatus(value) ?? "failed")),
  total: amount,
  processed: amount,
  applied: amount,
  matched_people: amount,
  pending_groups: amount,
  unmatched: amount,
  failed_items: amount,
  error: maybe(500),
  created_at: words(80),
  updated_at: words(80),
  completed_at: maybe(80),
});
export type VoiceReconciliation = ReadBy<typeof voiceReconciliation>;

const facePersonFields = {
  ...person,
  base_name: maybe(50),
  cover_face_id: optional(numberedId),
  cover_file_id: optional(numberedId),
  cover_file_path: optional(filledWhole(1000)),
  photo_count: amount,
  hidden: isTrue,
};
const linkFacePerson = record(facePersonFields);
export type LinkFacePerson = ReadBy<typeof linkFacePerson>;

const identityLink = record({
  voice_person: voicePerson,
  face_person: linkFacePerson,
  revision: numberedId,
  updated_at: maybe(80),
});
/** One person, known by voice and by face. */
export type VoiceFaceIdentityLink = ReadBy<typeof identityLink>;

/** No link is an answer; a damaged one isn't, or a linked pair would look unlinked. */
export const identityLinkAnswer = record({
  link: (value) => nullable(identityLink)(value ?? null),
  capability: maybe(100),
});
export type VoiceFaceIdentityLinkResponse = ReadBy<typeof identityLinkAnswer>;

const candidates = <T>(row: Reader<T>): Reader<{ people: T[]; capability?: string; create_capability?: string }> =>
  record({ people: or(list(row, 200), []), capability: maybe(100), create_capability: maybe(100) });
export const faceCandidates = candidates(record({ ...facePersonFields, linked_voice_person_id: optional(numberedId) }));
export const voiceCandidates = candidates(
  record({ ...voicePersonFields, linked_face_cluster_id: optional(numberedId) }),
);

/** Names by face cluster. */
export const faceLabels: Reader<Record<string, string>> = (value) => {
  const labels = isRecord(value) && isRecord(value["labels"]) ? Object.entries(value["labels"]) : [];
  return Object.fromEntries(
    labels.flatMap(([id, label]) => (typeof label === "string" ? [[id, cutText(50)(label) ?? ""]] : [])),
  );
};

/** A page of rows with the number of all. */
export const pageOf = <Name extends string, T>(name: Name, row: Reader<T>, most: number) =>
  mapped(
    (value: unknown) => value ?? {},
    (value) =>
      ({
        [name]: rowsOf(name, row, most)(value) ?? [],
        total: amount(isRecord(value) ? value["total"] : 0) ?? 0,
      }) as Record<Name, T[]> & { total: number },
  );

export const voiceConfig = record({
  mode: or(cutText(40), ""),
  capabilities: or(list(cutText(100), 100), []),
  enabled: optional(flag),
});
