import { isRecord, plainRecord, readJson, text } from "#shared/readers.ts";
import type { StoredMeeting } from "./meeting-store.ts";

/** `before` is the name that the speaker had until somebody was tied to their voice. */
type Voice = { person_id?: number; ignored?: boolean; before?: string };
type Person = { id: number; name: string };

/** The device knows one voice more. */
export function addVoice({ voices, changed }: { voices: Person[]; changed: () => void }, name: string): Person {
  const person = { id: Math.max(0, ...voices.map(({ id }) => id)) + 1, name };
  voices.push(person);
  changed();
  return person;
}

const namesIn = (meeting: StoredMeeting) => readJson(text()(meeting["speaker_names"]) || "{}", plainRecord) ?? {};
const tied = (meeting: StoredMeeting): Record<string, Voice> =>
  isRecord(meeting["voices"]) ? (meeting["voices"] as Record<string, Voice>) : {};

export const withVoice = (meeting: StoredMeeting, label: string, voice: Voice) => ({
  voices: { ...tied(meeting), [label]: voice },
});
/** The voice belongs to somebody, whose name the speaker has from then on. */
export function withPerson(meeting: StoredMeeting, label: string, { id: person_id, name }: Person) {
  const known = tied(meeting)[label];
  const before = known?.before ?? text()(namesIn(meeting)[label]) ?? "";
  return { ...withName(meeting, label, name), ...withVoice(meeting, label, { person_id, before }) };
}

/** The same undone: the speaker is called as before. */
export function withoutPerson(meeting: StoredMeeting, label: string) {
  const { [label]: _name, ...others } = namesIn(meeting);
  const before = tied(meeting)[label]?.before;
  return {
    speaker_names: JSON.stringify(before ? { ...others, [label]: before } : others),
    ...withVoice(meeting, label, {}),
  };
}

export const withName = (meeting: StoredMeeting, label: string, name: string) => ({
  speaker_names: JSON.stringify({ ...namesIn(meeting), [label]: name }),
});
export const personOf = (meeting: StoredMeeting, label: string): number | undefined => tied(meeting)[label]?.person_id;

/** What the device thinks of each speaker's voice. The last one always sounds like somebody it knows. */
export function candidatesOf(
  shown: Record<string, unknown>,
  meeting: StoredMeeting,
  people: readonly Person[],
): object[] {
  const segments = JSON.parse(text(8_000_000)(shown["segments_json"]) || "[]") as { speaker: string }[];
  const labels = [...new Set(segments.map(({ speaker }) => speaker))].toSorted();
  const voices = tied(meeting);
  return labels.map((label, at) => {
    const { person_id, ignored = false } = voices[label] ?? {};
    const person = people.find(({ id }) => id === person_id);
    const suggested = at === labels.length - 1 && at > 0 ? people[2] : undefined;
    return {
      meeting_id: meeting.id,
      speaker_label: label,
      status: "done",
      ignored,
      ...(person && { person_id: person.id, person_name: person.name, applied: true, naming_status: "confirmed" }),
      ...(!person &&
        !ignored &&
        suggested && { suggested_person_id: suggested.id, suggested_person_name: suggested.name }),
    };
  });
}
