import { cut } from "#shared/cut.ts";
import { isRecord, mapped, type ReadBy, type Reader } from "#shared/readers.ts";
import { LIST_ANSWER } from "../answer-limits.ts";
import type { LocalServerCore } from "../core.ts";
import { call, domain, path, run, withQuery } from "../device-call.ts";
import { httpStatusOf } from "../missing-route.ts";
import { LocalServerError } from "../errors.ts";
import { meetingId, meetingPath, personId, personName, speakerLabel, speakerPath } from "./meetings.ts";
import { filledWhole, given, numberedId, rowsOf } from "./readers.ts";
import {
  faceCandidates,
  faceLabels,
  identityLinkAnswer,
  ignoredSpeaker,
  pageOf,
  pendingGroup,
  voiceCandidate,
  voiceCandidates,
  voiceConfig,
  voicePerson,
  voicePersonMeeting,
  voiceReconciliation,
  voiceSnippet,
} from "./voice-records.ts";

const VOICE = "/api/v1/file/voice";
const LINKS = `${VOICE}/identity-links`;
const ROWS = 200;
const MOST_SOURCES = 200;
const MOST_SOURCES_AT_ONCE = 20;

export type SpeakerReference = { meetingId: string; speakerLabel: string };
export type SpeakerSelection = {
  include?: readonly SpeakerReference[] | undefined;
  ignore?: readonly SpeakerReference[] | undefined;
};
type PageOptions = { limit?: number; offset?: number };
type LinkedPair = { voice_person_id: number; face_cluster_id: number };

const pageKeys = (limit = 50, offset = 0) => ({
  limit: Math.min(Math.max(Math.trunc(limit), 1), ROWS),
  offset: Math.max(Math.trunc(offset), 0),
});
const searched = (query = "") => cut(query.trim(), 100) || undefined;
const listOf = <T>(name: string, row: Reader<T>) => ({ maxBytes: LIST_ANSWER, reads: rowsOf(name, row, ROWS) });
const clusterId = (id: unknown) => given(numberedId, id, "face cluster id is required");
const revisionOf = (revision: unknown) => given(numberedId, revision, "revision is required");
const groupPath = (id: string) => {
  const group = given(filledWhole(128), id, "group id is required");
  return VOICE + path`/pending-groups/${group}`;
};

const references = (speakers?: readonly SpeakerReference[]) =>
  speakers?.map((speaker) => ({
    meeting_id: meetingId(speaker.meetingId),
    speaker_label: speakerLabel(speaker.speakerLabel),
  }));
const selected = ({ include, ignore }: SpeakerSelection = {}) => ({
  include: references(include),
  ignore: references(ignore),
});

const linkAnswer = {
  maxBytes: LIST_ANSWER,
  reads: (answer: unknown) => identityLinkAnswer(answer ?? {}),
  unreadable: "invalid voice-face identity link response",
};
const pair = ({ voice_person_id, face_cluster_id }: LinkedPair) => ({
  voice_person_id: personId(voice_person_id),
  face_cluster_id: clusterId(face_cluster_id),
});
const configuration = mapped((answer: unknown) => (isRecord(answer) ? answer : {}), voiceConfig);

const calls = domain({
  listVoicePeople: (limit?: number, offset?: number, query?: string, inMeeting?: string) =>
    call(
      "GET",
      withQuery(`${VOICE}/people`, { ...pageKeys(limit, offset), q: searched(query), meeting_id: inMeeting }),
      listOf("people", voicePerson),
    ),
  getVoicePerson: (id: number) =>
    call("GET", VOICE + path`/people/${personId(id)}`, {
      reads: (answer) => voicePerson(isRecord(answer) ? (answer["person"] ?? answer) : undefined),
    }),
  listVoiceSnippets: (id: number, limit?: number, offset?: number) =>
    call(
      "GET",
      withQuery(VOICE + path`/people/${personId(id)}/snippets`, pageKeys(limit, offset)),
      listOf("snippets", voiceSnippet),
    ),
  listVoicePersonMeetings: (
    id: number,
    { limit, offset, snippetLimit = 20 }: PageOptions & { snippetLimit?: number } = {},
  ) =>
    call(
      "GET",
      withQuery(VOICE + path`/people/${personId(id)}/meetings`, {
        ...pageKeys(limit, offset),
        snippet_limit: Math.min(Math.max(Math.trunc(snippetLimit), 0), 20),
      }),
      { maxBytes: LIST_ANSWER, reads: pageOf("meetings", voicePersonMeeting, ROWS) },
    ),
  listVoicePersonMeetingSnippets: (
    id: number,
    meeting: string,
    { limit, offset, speakerLabel: label = "" }: PageOptions & { speakerLabel?: string } = {},
  ) =>
    call(
      "GET",
      withQuery(VOICE + path`/people/${personId(id)}/meetings/${meetingId(meeting)}/snippets`, {
        ...pageKeys(limit, offset),
        speaker_label: cut(label.trim(), 80) || undefined,
      }),
      { maxBytes: LIST_ANSWER, reads: pageOf("snippets", voiceSnippet, ROWS) },
    ),
  listPendingVoiceGroups: ({ limit, offset, snippetLimit = 3 }: PageOptions & { snippetLimit?: number } = {}) =>
    call(
      "GET",
      withQuery(`${VOICE}/pending-groups`, {
        ...pageKeys(limit, offset),
        snippet_limit: Math.min(Math.max(Math.trunc(snippetLimit), 0), 20),
      }),
      { maxBytes: LIST_ANSWER, reads: pageOf("groups", pendingGroup, ROWS) },
    ),
  listIgnoredVoiceSpeakers: (limit?: number, offset?: number) =>
    call(
      "GET",
      withQuery(`${VOICE}/ignored-speakers`, pageKeys(limit, offset)),
      listOf("ignored_speakers", ignoredSpeaker),
    ),
  getMeetingVoiceCandidates: (id: string) =>
    call("GET", `${meetingPath(id)}/voice-candidates`, listOf("candidates", voiceCandidate)),
  applyMeetingVoicePerson: (id: string, speaker: string, person: number) =>
    call("POST", `${speakerPath(id, speaker)}/apply-voice-person`, { body: { person_id: personId(person) } }),
  nameMeetingVoicePerson: (id: string, speaker: string, name: string, selection?: SpeakerSelection) =>
    call("POST", `${speakerPath(id, speaker)}/name-voice-person`, {
      body: { name: personName(name), ...selected(selection) },
    }),
  createLinkedMeetingVoicePerson: (
    id: string,
    speaker: string,
    name: string,
    faceClusterId: number,
    selection?: SpeakerSelection,
  ) =>
    call("POST", `${speakerPath(id, speaker)}/create-linked-voice-person`, {
      ...linkAnswer,
      body: { name: personName(name), face_cluster_id: clusterId(faceClusterId), ...selected(selection) },
    }),
  ignoreMeetingVoiceSpeaker: (id: string, speaker: string, expectedPersonId?: number) =>
    call("POST", `${speakerPath(id, speaker)}/ignore-voice`, {
      body: expectedPersonId === undefined ? undefined : { expected_person_id: personId(expectedPersonId) },
    }),
  getVoiceFaceFaceCandidatePage: (query?: string, limit?: number, offset?: number) =>
    call("GET", withQuery(`${LINKS}/face-candidates`, { ...pageKeys(limit, offset), q: searched(query) }), {
      maxBytes: LIST_ANSWER,
      reads: (answer) => faceCandidates(answer ?? {}),
    }),
  getVoiceFaceVoiceCandidatePage: (query?: string, limit?: number, offset?: number) =>
    call("GET", withQuery(`${LINKS}/voice-candidates`, { ...pageKeys(limit, offset), q: searched(query) }), {
      maxBytes: LIST_ANSWER,
      reads: (answer) => voiceCandidates(answer ?? {}),
    }),
  getVoiceFaceLinkByVoice: (id: number) => call("GET", withQuery(LINKS, { voice_person_id: personId(id) }), linkAnswer),
  getVoiceFaceLinkByFace: (id: number) => call("GET", withQuery(LINKS, { face_cluster_id: clusterId(id) }), linkAnswer),
  /** The expected values are those of a link that is to be replaced, as the user saw it. */
  putVoiceFaceLink: ({
    canonical_name,
    expected_voice_person_id,
    expected_face_cluster_id,
    expected_revision,
    ...linked
  }: LinkedPair & {
    canonical_name: string;
    expected_voice_person_id?: number;
    expected_face_cluster_id?: number;
    expected_revision?: number;
  }) => {
    const expected = { expected_voice_person_id, expected_face_cluster_id, expected_revision };
    const body = { ...pair(linked), canonical_name: personName(canonical_name), ...expected };
    return call("PUT", LINKS, { ...linkAnswer, body });
  },
  renameVoiceFaceLink: ({
    name,
    expected_revision,
    ...linked
  }: LinkedPair & { name: string; expected_revision: number }) =>
    call("PATCH", LINKS, {
      ...linkAnswer,
      body: { ...pair(linked), expected_revision: revisionOf(expected_revision), name: personName(name) },
    }),
  unlinkVoiceFaceLink: ({ expected_revision, ...linked }: LinkedPair & { expected_revision: number }) =>
    call("DELETE", withQuery(LINKS, { ...pair(linked), expected_revision: revisionOf(expected_revision) })),
  getVoiceReconciliation: () =>
    call("GET", `${VOICE}/reconciliation`, { reads: (answer) => voiceReconciliation(answer ?? {}) }),
  startVoiceReconciliation: () =>
    call("POST", `${VOICE}/reconciliation`, { reads: (answer) => voiceReconciliation(answer ?? {}) }),
});

const readConfig = call("GET", `${VOICE}/config`, { reads: configuration });
const labelsOf = (ids: readonly number[]) =>
  call("GET", withQuery(`${LINKS}/face-labels`, { cluster_ids: ids.join(",") }), {
    maxBytes: LIST_ANSWER,
    reads: faceLabels,
  });

const isMissing = (error: unknown) =>
  httpStatusOf(error) === 404 || (error instanceof LocalServerError && error.code === 404);

/** People that the device knows by their voice. */
export const createVoicesDomain = (core: LocalServerCore) => ({
  ...calls(core),

  getVoiceConfig: async (): Promise<{ mode: "suggest_only" | "auto_rename" }> => {
    let { mode }: ReadBy<typeof voiceConfig> = await run(core, readConfig);
    if (mode === "auto_associate") {
      const body = { mode: "suggest_only" };
      ({ mode } = await run(core, call("PATCH", `${VOICE}/config`, { body, reads: configuration })));
      if (mode !== "suggest_only") throw new Error("Voice configuration migration was not confirmed");
    }
    return { mode: mode === "auto_rename" ? mode : "suggest_only" };
  },

  /** Older devices take the speakers one by one; those before a failure stay assigned. */
  assignPendingVoiceGroup: async (
    groupId: string,
    person: number,
    include: readonly SpeakerReference[],
  ): Promise<void> => {
    if (include.length < 1 || include.length > MOST_SOURCES) throw new Error("select 1–200 sources");
    const assign = `${groupPath(groupId)}/assign`;
    const body = { person_id: personId(person), include: references(include) };
    const capabilities: readonly string[] = await run(core, readConfig).then(
      (config) => config.capabilities,
      (error: unknown) => {
        if (isMissing(error)) return [];
        throw error;
      },
    );
    if (capabilities.includes("pending_group_assign")) {
      if (include.length > MOST_SOURCES_AT_ONCE) throw new Error("select 1–20 sources");
      return run(core, call("POST", assign, { body }));
    }
    for (const speaker of include) {
      const address = `${speakerPath(speaker.meetingId, speaker.speakerLabel)}/apply-voice-person`;
      await run(core, call("POST", address, { body: { person_id: body.person_id } }));
    }
  },

  listFaceUserLabels: async (clusterIds: readonly number[]): Promise<Record<string, string>> =>
    clusterIds.length ? run(core, labelsOf(clusterIds.slice(0, 200).map(clusterId))) : {},
});
