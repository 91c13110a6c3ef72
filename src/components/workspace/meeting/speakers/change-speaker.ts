import { create } from "zustand";
import { t } from "#src/i18n/meeting.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { LocalServerError } from "#src/services/local-server/errors.ts";
import { type Meeting, SUMMARY_NAMES } from "#src/services/local-server/domains/meeting-record.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { saveMeetingSpeakerIdentity, type SpeakerMutation } from "#src/services/meetings/speakers/save-identity.ts";
import { speakerLabelOf, UnreadableNamesError } from "#src/services/meetings/speakers/speaker-names.ts";
import { meetingList } from "#src/stores/meetings/list/list.ts";
import type { useSpeakers } from "./speakers.tsx";
import type { MeetingSpeakerTrack } from "./tracks.ts";

const VOICE_CONFLICT_CODE = 97_002;

/** The last time that a speaker was tied to a person. It can be taken back. */
type Undo = {
  meetingId: string;
  speaker: string;
  deviceKey: string;
  /** Another transcription has other speakers. */
  asrJobId: string;
  attachedPersonId: number;
  previousPersonId?: number | undefined;
  previousPersonName?: string | undefined;
};
export const useMeetingSpeakerUndoStore = create<{ record: Undo | undefined }>(() => ({ record: undefined }));
const forgetUndo = () => useMeetingSpeakerUndoStore.setState({ record: undefined });

const deviceKeyOf = ({ deviceSn, baseUrl }: LocalServerClient) => `${deviceSn}:${baseUrl}`;
type Around = Pick<ReturnType<typeof useSpeakers>, "meeting" | "voices" | "commit" | "reload">;

export const isUndoFor = (
  record: Undo | undefined,
  client: LocalServerClient,
  { meeting, voices }: Pick<Around, "meeting" | "voices">,
  speaker: string,
): boolean =>
  record?.meetingId === meeting.id &&
  record.speaker === speaker &&
  record.asrJobId === meeting.asr_job_id &&
  record.deviceKey === deviceKeyOf(client) &&
  // Some devices can tie a speaker to another person, but to nobody.
  (voices.canUnassign || record.previousPersonId !== undefined);

/** Answers undefined when it is done, or why it isn't. */
export async function changeSpeaker(
  client: LocalServerClient,
  { meeting, commit, reload }: Around,
  track: MeetingSpeakerTrack,
  change: Pick<SpeakerMutation, "name" | "action" | "personId" | "faceClusterId">,
): Promise<string | undefined> {
  const { speaker, personId: previousPersonId, personName: previousPersonName } = track;
  const outcome = await saveMeetingSpeakerIdentity(client, { meetingId: meeting.id, speaker, ...change });
  if (outcome.kind !== "committed") {
    console.warn("[meeting] a speaker couldn't be changed:", outcome.error);
    if (outcome.error instanceof UnreadableNamesError) return t("meeting:speakerEditor.namesUnreadable");
    return t(outcome.kind === "unknown" ? "meeting:speakerEditor.unknown" : "meeting:speakerEditor.saveFailed");
  }
  meetingList.put(outcome.meeting);
  void renewSummary(client, outcome.meeting);
  if (outcome.fallback) notify.info(t("meeting:speakerEditor.onlyName"));
  if (change.action === "none" || outcome.fallback) return undefined;
  commit({
    speaker_label: speakerLabelOf(speaker),
    applied: true,
    person_id: change.personId,
    person_name: change.name,
    ...outcome.candidate,
  });
  const { personId: attachedPersonId } = change;
  if (attachedPersonId !== undefined && attachedPersonId !== previousPersonId) {
    const asrJobId = meeting.asr_job_id;
    const undo = { meetingId: meeting.id, speaker, deviceKey: deviceKeyOf(client), asrJobId, attachedPersonId };
    useMeetingSpeakerUndoStore.setState({ record: { ...undo, previousPersonId, previousPersonName } });
  }
  reload();
  return undefined;
}

/** The summary names the speakers, too. When it can't be written anew, its page says whose names it has. */
async function renewSummary(client: LocalServerClient, { id, summary_name_state }: Meeting): Promise<void> {
  if (summary_name_state !== SUMMARY_NAMES.old) return;
  try {
    meetingList.put(await client.refreshMeetingSummary(id));
  } catch (error) {
    console.warn("[meeting] the summary keeps its names:", error);
  }
}

/** The suggestion was wrong. */
export async function ignoreSuggestion(
  client: LocalServerClient,
  { meeting, commit, reload }: Around,
  { speaker, suggestedPersonId, suggestedPersonName }: MeetingSpeakerTrack,
): Promise<string | undefined> {
  const speaker_label = speakerLabelOf(speaker);
  commit({ speaker_label, ignored: true });
  try {
    await client.ignoreMeetingVoiceSpeaker(meeting.id, speaker_label);
    reload();
    return undefined;
  } catch (error) {
    console.warn("[meeting] a suggestion couldn't be ignored:", error);
    commit({ speaker_label, suggested_person_id: suggestedPersonId, suggested_person_name: suggestedPersonName });
    // Its answer may have been lost.
    reload();
    return t("meeting:speakerEditor.saveFailed");
  }
}

/** The speaker isn't that person. Who was tied to somebody else meanwhile stays there. */
export async function detachPerson(
  client: LocalServerClient,
  { meeting, commit, reload }: Around,
  { speaker, personId }: MeetingSpeakerTrack,
): Promise<string | undefined> {
  const speaker_label = speakerLabelOf(speaker);
  try {
    await client.ignoreMeetingVoiceSpeaker(meeting.id, speaker_label, personId);
    forgetUndo();
    commit({ speaker_label, ignored: true });
    reload();
    return undefined;
  } catch (error) {
    console.warn("[meeting] a speaker couldn't be detached:", error);
    reload();
    const isOther = error instanceof LocalServerError && error.code === VOICE_CONFLICT_CODE;
    return t(isOther ? "meeting:speakerEditor.changedMeanwhile" : "meeting:speakerEditor.saveFailed");
  }
}

const conflict = new Error("the speaker is somebody else by now");
const isConflict = (error: unknown) =>
  error === conflict || (error instanceof LocalServerError && error.code === VOICE_CONFLICT_CODE);

let isUndoing = false;

/** Puts back who the speaker was before the last tie. */
export async function undoAttach(client: LocalServerClient, around: Around, speaker: string): Promise<void> {
  const { record } = useMeetingSpeakerUndoStore.getState();
  const { meeting, commit, reload } = around;
  if (isUndoing || !record || !isUndoFor(record, client, around, speaker)) return;
  isUndoing = true;
  const speaker_label = speakerLabelOf(speaker);
  const { attachedPersonId, previousPersonId, previousPersonName } = record;
  const personNow = async () =>
    (await client.getMeetingVoiceCandidates(meeting.id)).find((row) => row.speaker_label === speaker_label)?.person_id;
  try {
    if (previousPersonId === undefined) {
      await client
        .unassignMeetingSpeakerVoicePerson(meeting.id, speaker_label, attachedPersonId)
        .catch(async (error) => {
          if (isConflict(error) || (await personNow()) !== undefined) throw error;
        });
    } else {
      if ((await personNow()) !== attachedPersonId) throw conflict;
      const name = previousPersonName ? { name: previousPersonName } : {};
      const body = { ...name, voice_library_action: "attach_existing" as const, person_id: previousPersonId };
      await client.renameMeetingSpeakerWithVoice(meeting.id, speaker_label, body).catch(async (error) => {
        if ((await personNow()) !== previousPersonId) throw error;
      });
    }
    commit({
      speaker_label,
      ...(previousPersonId !== undefined && {
        applied: true,
        person_id: previousPersonId,
        person_name: previousPersonName,
      }),
    });
    forgetUndo();
    notify.success(t("meeting:speakerEditor.undoDone"));
    const now = await client.getMeeting(meeting.id).catch(() => undefined);
    if (now) {
      meetingList.put(now);
      void renewSummary(client, now);
    } else notify.info(t("meeting:speakerEditor.syncPending"));
    reload();
  } catch (error) {
    if (isConflict(error)) forgetUndo();
    else console.warn("[meeting] undo speaker attach failed:", error);
    notify.error(t("meeting:speakerEditor.undoFailed"));
  } finally {
    isUndoing = false;
  }
}
