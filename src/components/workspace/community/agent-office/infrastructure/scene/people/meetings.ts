import type { TownMovementIntent } from "../../../activities/movement.ts";
import { byText } from "../../../domain/stable-unit.ts";

const MEETING_SPEAKER_INTERVAL_SECONDS = 7;
const MEETING_SPEAKER_EMOTES = ["💬", "💡", "🙂", "📈", "👍"];
/** Rooms don't change their speakers together. */
const BETWEEN_ROOMS_SECONDS = 1.2;

/** One speaks, and the others listen. */
export function meetingConversationTurn(
  participantCount: number,
  elapsedSeconds: number,
): { speakerIndex: number; emote: string } | undefined {
  if (participantCount < 2) return undefined;
  const turn = Math.floor(Math.max(0, elapsedSeconds) / MEETING_SPEAKER_INTERVAL_SECONDS);
  const emote = MEETING_SPEAKER_EMOTES[turn % MEETING_SPEAKER_EMOTES.length] ?? "💬";
  return { speakerIndex: turn % participantCount, emote };
}

export interface MeetingSpeaker {
  agentId: string;
  room: number;
  emote: string;
}
/** Who speaks in each room in which at least two sit together. */
export function meetingSpeakers(
  plans: ReadonlyMap<string, TownMovementIntent>,
  roomAt: (z: number) => number,
  seconds: number,
): MeetingSpeaker[] {
  const seated = [...plans].filter(([, { activity, phase }]) => activity === "meeting" && phase === "performing");
  const rooms = Map.groupBy(seated, ([, { destination }]) => roomAt(destination.z));
  return [...rooms].flatMap(([room, at]) => {
    const ids = at.map(([id]) => id).toSorted(byText);
    const turn = meetingConversationTurn(ids.length, seconds + room * BETWEEN_ROOMS_SECONDS);
    return turn ? [{ agentId: ids[turn.speakerIndex]!, room, emote: turn.emote }] : [];
  });
}
