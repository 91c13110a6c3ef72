import { type KeyboardEvent, useMemo, useRef, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useElementWidth } from "#src/hooks/use-element-width.ts";
import { useTranslation } from "#src/i18n/meeting.ts";
import { formatMeetingPlaybackTime } from "#src/utils/meetings/playback-time.ts";
import { meetingSpeakerSegmentStyle } from "#src/utils/meetings/transcript/speaker-intervals.ts";
import {
  meetingSpeakerDisplaySelections,
  type MeetingSpeakerSelection,
  nextMeetingSpeakerSelection,
  resolveMeetingSpeakerDisplayActiveId,
  type SelectionMove,
} from "#src/utils/meetings/transcript/speaker-tracks.ts";
import { useMeetingPlayer, usePlayback } from "../playback/playback.tsx";
import type { MeetingSpeakerTrack } from "./tracks.ts";

const MOVES: Record<string, SelectionMove> = {
  ArrowLeft: "left",
  ArrowRight: "right",
  ArrowUp: "up",
  ArrowDown: "down",
  Home: "home",
  End: "end",
};

/** The stretches of all speakers are one group for the keyboard: arrow keys lead from one to the next. */
export function useSpeakerBlocks(tracks: readonly MeetingSpeakerTrack[]) {
  const group = useRef<HTMLUListElement>(null);
  const [activeId, setActiveId] = useState<string>();
  const onKeyDown = (event: KeyboardEvent) => {
    const move = MOVES[event.key];
    if (!move || !(event.target instanceof HTMLElement) || !event.target.dataset["block"]) return;
    event.preventDefault();
    const next = nextMeetingSpeakerSelection(tracks, activeId ?? event.target.dataset["block"], move);
    if (!next) return;
    setActiveId(next.id);
    // The block that stands for it has the focus once it is drawn as the active one.
    requestAnimationFrame(() => group.current?.querySelector<HTMLElement>('[data-block][tabindex="0"]')?.focus());
  };
  return { group, activeId, setActiveId, onKeyDown };
}

type SpeakerTimelineProps = {
  track: MeetingSpeakerTrack;
  trackIndex: number;
  activeId: string | undefined;
  /** Without an active block, the first one is where the keyboard comes in. */
  isFirst: boolean;
  onActive: (id: string) => void;
};

/** When one speaker speaks. A press on a block plays only this speaker from there. */
export function SpeakerTimeline({ track, trackIndex, activeId, isFirst, onActive }: SpeakerTimelineProps) {
  const { t } = useTranslation("meeting");
  const player = useMeetingPlayer();
  const duration = usePlayback((state) => state.duration);
  const isHeard = usePlayback(({ focus }) => focus?.speaker === track.speaker);
  const [line, setLine] = useState<HTMLDivElement | null>(null);
  const width = useElementWidth(line) ?? 0;
  const blocks = useMemo(
    () => meetingSpeakerDisplaySelections(track, trackIndex, duration, width),
    [track, trackIndex, duration, width],
  );
  const active = resolveMeetingSpeakerDisplayActiveId(blocks, track, activeId);
  const stop = active ?? (isFirst && activeId === undefined ? blocks[0]?.id : undefined);
  const play = ({ id, segmentIndex }: MeetingSpeakerSelection) => {
    onActive(id);
    const { speaker, displayName, mergedIntervals } = track;
    player.playSpeaker({ speaker, displayName, intervals: mergedIntervals, index: segmentIndex });
  };
  return (
    <div ref={setLine} className="relative mt-2.5 h-2.5 rounded-[3px] bg-fill">
      {blocks.map((block, at) => (
        <button
          key={block.id}
          type="button"
          data-block={block.id}
          tabIndex={block.id === stop ? 0 : -1}
          aria-label={t("speaker.block", {
            name: track.displayName,
            from: formatMeetingPlaybackTime(block.interval.start),
            to: formatMeetingPlaybackTime(block.interval.end),
          })}
          className={cn(
            "absolute inset-y-0 cursor-pointer rounded-[3px] border-r border-surface transition-colors",
            isHeard ? "bg-brand" : "bg-rest/70 hover:bg-rest",
          )}
          style={meetingSpeakerSegmentStyle(block.interval, blocks[at + 1]?.interval, duration)}
          onClick={() => play(block)}
        />
      ))}
      {isHeard && <Position duration={duration} />}
    </div>
  );
}

const Position = ({ duration }: { duration: number }) => {
  const at = usePlayback(({ currentTime }) => (duration ? Math.round((currentTime / duration) * 1000) / 10 : 0));
  return <span aria-hidden className="absolute -inset-y-1 w-0.5 bg-primary" style={{ left: `${at}%` }} />;
};
