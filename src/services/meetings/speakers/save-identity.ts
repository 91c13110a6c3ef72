import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import { isMeetingActionUnsupported } from "#src/services/local-server/domains/meetings.ts";
import type { MeetingVoiceCandidate } from "#src/services/local-server/domains/voice-records.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { inTurnAmongWindows } from "#src/utils/window-locks.ts";
import { meetingSpeakerNamesUpdate, speakerLabelOf, speakerNameIn, speakerNameOf } from "./speaker-names.ts";

/** What a name means beyond this meeting. */
export type VoiceLibraryAction = "none" | "create" | "attach_existing";
export type SpeakerMutation = {
  meetingId: string;
  speaker: string;
  name: string;
  action: VoiceLibraryAction;
  personId?: number | undefined;
  /** A face of the user's photos that belongs to the new person. */
  faceClusterId?: number | undefined;
};
export type SaveOutcome =
  | {
      kind: "committed";
      meeting: Meeting;
      candidate?: MeetingVoiceCandidate | undefined;
      /** The device knows no voices, so the name alone was written. */
      fallback: boolean;
    }
  | { kind: "unknown" | "rejected"; error: unknown };

type Client = Pick<
  LocalServerClient,
  | "deviceSn"
  | "getMeeting"
  | "updateMeeting"
  | "renameMeetingSpeakerWithVoice"
  | "createLinkedMeetingVoicePerson"
  | "getMeetingVoiceCandidates"
>;

/** Whether the device shows the change as done. */
export function meetingSpeakerMutationMatches(
  meeting: Meeting,
  rows: readonly MeetingVoiceCandidate[],
  { speaker, name, action, personId }: SpeakerMutation,
): boolean {
  if (speakerNameIn(meeting, speaker) !== speakerNameOf(name)) return false;
  if (action === "none") return true;
  const row = rows.find(({ speaker_label }) => speaker_label === speakerLabelOf(speaker));
  if (!row || row.ignored || !(row.applied || row.person_id !== undefined)) return false;
  return action === "create" || row.person_id === personId;
}

/** Nobody knows whether the device has changed it, so it is read, and never sent again. */
async function settle(
  client: Client,
  mutation: SpeakerMutation,
  error: unknown,
  fallback: boolean,
): Promise<SaveOutcome> {
  try {
    const meeting = await client.getMeeting(mutation.meetingId);
    const rows = mutation.action === "none" ? [] : await client.getMeetingVoiceCandidates(mutation.meetingId);
    if (!meetingSpeakerMutationMatches(meeting, rows, mutation)) return { kind: "rejected", error };
    const candidate = rows.find(({ speaker_label }) => speaker_label === speakerLabelOf(mutation.speaker));
    return { kind: "committed", meeting, candidate, fallback };
  } catch {
    return { kind: "unknown", error };
  }
}

/** The device keeps all names of a meeting in one text, so two windows write them one after the other. */
async function writeName(client: Client, mutation: SpeakerMutation, fallback: boolean): Promise<SaveOutcome> {
  const { meetingId, speaker, name } = mutation;
  const write = async (): Promise<SaveOutcome> => {
    try {
      const { speaker_names } = await client.getMeeting(meetingId);
      const names = meetingSpeakerNamesUpdate(speaker_names, speaker, name);
      const meeting = await client.updateMeeting(meetingId, { speaker_names: names });
      return { kind: "committed", meeting, fallback };
    } catch (error) {
      return settle(client, { ...mutation, action: "none" }, error, fallback);
    }
  };
  return inTurnAmongWindows(`meeting-names ${client.deviceSn} ${meetingId}`, write);
}

/** Gives a speaker a name, and ties the voice to a person if that is wanted. Never fails; the outcome says how it went. */
export async function saveMeetingSpeakerIdentity(client: Client, mutation: SpeakerMutation): Promise<SaveOutcome> {
  const { meetingId, speaker, action, personId, faceClusterId } = mutation;
  const name = speakerNameOf(mutation.name);
  if (action === "none") return writeName(client, mutation, false);
  try {
    if (action === "create" && faceClusterId !== undefined) {
      await client.createLinkedMeetingVoicePerson(meetingId, speaker, name, faceClusterId);
      return { kind: "committed", meeting: await client.getMeeting(meetingId), fallback: false };
    }
    const body = { name, voice_library_action: action, ...(personId !== undefined && { person_id: personId }) };
    const meeting = await client.renameMeetingSpeakerWithVoice(meetingId, speaker, body);
    return { kind: "committed", meeting, fallback: false };
  } catch (error) {
    if (isMeetingActionUnsupported(error)) return writeName(client, mutation, true);
    return settle(client, mutation, error, false);
  }
}
