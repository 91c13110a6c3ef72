import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";

/** Lists come without them, and must not take them from a meeting that was read. */
const HEAVY = [
  "transcript_text",
  "segments_json",
  "speaker_names",
  "summary_overall",
  "summary_per_speaker_json",
] as const satisfies (keyof Meeting)[];

const ENDED: ReadonlySet<Meeting["status"]> = new Set(["done", "failed", "unknown"]);
/** The device works on it. */
export const isUnfinished = ({ status, audio_path }: Meeting): boolean => !ENDED.has(status) && audio_path !== "";

function hydrated(listed: Meeting, held: Meeting | undefined): Meeting {
  if (!held) return listed;
  if (Date.parse(held.updated_at) > Date.parse(listed.updated_at)) return held;
  const kept = HEAVY.filter((name) => !listed[name]).map((name) => [name, held[name]] as const);
  return { ...held, ...listed, ...Object.fromEntries(kept) };
}

const newestFirst = (a: Meeting, b: Meeting): number => Date.parse(b.created_at) - Date.parse(a.created_at);

/** The newest page, and below it what was read before. Rows of that page's time that aren't in it any more are gone. */
export function mergeMeetingList(page: readonly Meeting[], held: readonly Meeting[]): Meeting[] {
  const known = new Map(held.map((meeting) => [meeting.id, meeting]));
  const listed = new Set(page.map(({ id }) => id));
  const end = Date.parse(page.at(-1)?.created_at ?? "");
  const below = held.filter(({ id, created_at }) => !listed.has(id) && Date.parse(created_at) < end);
  return [...page.map((meeting) => hydrated(meeting, known.get(meeting.id))), ...below];
}

/** Each meeting stands once, however often pages overlap. */
export function appendMeetingPage(held: readonly Meeting[], page: readonly Meeting[]): Meeting[] {
  const fresh = new Map(page.map((meeting) => [meeting.id, meeting]));
  const before = held.map((meeting) => {
    const listed = fresh.get(meeting.id);
    fresh.delete(meeting.id);
    return listed ? hydrated(listed, meeting) : meeting;
  });
  return [...before, ...fresh.values()];
}

export function mergeMeetingSnapshot(held: readonly Meeting[], meeting: Meeting): Meeting[] {
  if (held.some(({ id }) => id === meeting.id))
    return held.map((one) => (one.id === meeting.id ? hydrated(meeting, one) : one));
  return [...held, meeting].toSorted(newestFirst);
}
