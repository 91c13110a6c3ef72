import { mergeMeetingSpeakerDisplayIntervals, type MeetingSpeakerInterval } from "./speaker-intervals.ts";
import { boundedText } from "./meeting-texts.ts";
import type { SpeakerSummary } from "./read-report.ts";

const MAX_SUMMARY_CHARS = 2000;
const MAX_SUMMARY_POINTS = 20;

/** All that one speaker says, in the order of time. */
export type SpokenTrack = { speaker: string; mergedIntervals: readonly MeetingSpeakerInterval[] };

/** A stretch that can be chosen. A drawn one may stand for several. */
export type MeetingSpeakerSelection = {
  id: string;
  speaker: string;
  trackIndex: number;
  segmentIndex: number;
  /** Both ends included. */
  sourceStartIndex: number;
  sourceEndIndex: number;
  interval: MeetingSpeakerInterval;
};

/** The stretch that is playing while only one speaker is heard. */
export type MeetingSpeakerAnchor = { speaker: string; index: number };

export const meetingSpeakerSegmentId = (speaker: string, { start }: MeetingSpeakerInterval, index: number): string =>
  JSON.stringify([speaker, index, start]);

export function normalizedSummary(summary: SpeakerSummary | undefined): { summary?: string; summaryPoints?: string[] } {
  const overview = boundedText(summary?.overview, MAX_SUMMARY_CHARS);
  const points = (summary?.points ?? [])
    .slice(0, MAX_SUMMARY_POINTS)
    .flatMap((point) => boundedText(point, MAX_SUMMARY_CHARS) || []);
  return { ...(overview && { summary: overview }), ...(points.length > 0 && { summaryPoints: points }) };
}

/** How late the end of a stretch may be noticed. */
const LATEST_SEC = 1.5;

type Advance = { kind: "none" | "reset" | "stop" } | { kind: "advance"; anchor: MeetingSpeakerAnchor; seekTo: number };

/** Where to go on when only one speaker is heard. */
export function computeMeetingSpeakerAutoAdvance(
  tracks: readonly SpokenTrack[],
  anchor: MeetingSpeakerAnchor | undefined,
  position: number,
): Advance {
  if (!anchor) return { kind: "none" };
  const { mergedIntervals = [] } = tracks.find(({ speaker }) => speaker === anchor.speaker) ?? {};
  const now = mergedIntervals[anchor.index];
  if (!now) return { kind: "reset" };
  if (!(position >= now.end && position <= now.end + LATEST_SEC)) return { kind: "none" };
  const next = mergedIntervals[anchor.index + 1];
  if (!next) return { kind: "stop" };
  if (next.start < now.end) return { kind: "none" };
  return { kind: "advance", anchor: { speaker: anchor.speaker, index: anchor.index + 1 }, seekTo: next.start };
}

export const meetingSpeakerSelections = (tracks: readonly SpokenTrack[]): MeetingSpeakerSelection[] =>
  tracks.flatMap(({ speaker, mergedIntervals }, trackIndex) =>
    mergedIntervals.map((interval, at) => ({
      id: meetingSpeakerSegmentId(speaker, interval, at),
      speaker,
      trackIndex,
      segmentIndex: at,
      sourceStartIndex: at,
      sourceEndIndex: at,
      interval,
    })),
  );

/** What is drawn of a speaker in so many pixels. */
export function meetingSpeakerDisplaySelections(
  { speaker, mergedIntervals }: SpokenTrack,
  trackIndex: number,
  duration: number,
  width: number,
): MeetingSpeakerSelection[] {
  let at = 0;
  return mergeMeetingSpeakerDisplayIntervals(mergedIntervals, duration, width).map((interval) => {
    const first = Math.min(at, mergedIntervals.length - 1);
    let last = first;
    while (last < mergedIntervals.length - 1 && (mergedIntervals[last]?.end ?? 0) < interval.end) last++;
    at = last + 1;
    return {
      id: meetingSpeakerSegmentId(speaker, mergedIntervals[first] ?? interval, first),
      speaker,
      trackIndex,
      segmentIndex: first,
      sourceStartIndex: first,
      sourceEndIndex: last,
      interval,
    };
  });
}

export function resolveMeetingSpeakerDisplayActiveId(
  drawn: readonly MeetingSpeakerSelection[],
  { speaker, mergedIntervals }: SpokenTrack,
  activeId: string | undefined,
): string | undefined {
  if (activeId === undefined || drawn.length === 0) return undefined;
  if (drawn.some(({ id }) => id === activeId)) return activeId;
  const at = mergedIntervals.findIndex(
    (interval, index) => meetingSpeakerSegmentId(speaker, interval, index) === activeId,
  );
  return drawn.find(({ sourceStartIndex, sourceEndIndex }) => at >= sourceStartIndex && at <= sourceEndIndex)?.id;
}

export type SelectionMove = "left" | "right" | "home" | "end" | "up" | "down";

/** Where the arrow keys lead: along a speaker, or to the stretch of the next speaker that is nearest in time. */
export function nextMeetingSpeakerSelection(
  tracks: readonly SpokenTrack[],
  currentId: string | undefined,
  move: SelectionMove,
): MeetingSpeakerSelection | undefined {
  const all = meetingSpeakerSelections(tracks);
  const current = all.find(({ id }) => id === currentId) ?? all[0];
  if (!current) return undefined;
  const on = (track: number) => all.filter(({ trackIndex }) => trackIndex === track);
  if (move === "up" || move === "down") {
    const step = move === "up" ? -1 : 1;
    for (let track = current.trackIndex + step; track >= 0 && track < tracks.length; track += step) {
      const far = ({ interval }: MeetingSpeakerSelection) => Math.abs(interval.start - current.interval.start);
      const [first, ...others] = on(track);
      if (first) return others.reduce((best, one) => (far(one) < far(best) ? one : best), first);
    }
    return current;
  }
  const own = on(current.trackIndex);
  const last = own.length - 1;
  const places = { home: 0, end: last, left: current.segmentIndex - 1, right: current.segmentIndex + 1 };
  return own[Math.min(last, Math.max(0, places[move]))] ?? current;
}
