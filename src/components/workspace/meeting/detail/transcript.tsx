import { memo, type RefObject, useEffect, useMemo, useRef, useState } from "react";
import { Virtualizer, type VirtualizerHandle } from "virtua";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { LongText } from "#src/components/workspace/chat-content/long-text.tsx";
import { useTranslation } from "#src/i18n/meeting.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import { formatMeetingPlaybackTime } from "#src/utils/meetings/playback-time.ts";
import {
  type MeetingTranscriptSegment,
  parseMeetingTranscript,
} from "#src/utils/meetings/transcript/read-transcript.ts";
import { meetingTranscriptWordIndex, segmentTranscriptWords } from "#src/utils/meetings/transcript/words.ts";
import { useMeetingPlayer, usePlayback } from "../playback/playback.tsx";
import { SpeakerName } from "../speakers/speaker-editor.tsx";
import { useSpeakers } from "../speakers/speakers.tsx";

const ROW_PX = 80;
/** Drawn above and below the view, so that a quick wheel meets no empty place. */
const AHEAD_PX = 1200;
/** So much of the view stays above and below the words that are being said. */
const [ABOVE, BELOW] = [48, 96];

/** Finds the segment that is being said; segments needn't stand in the order of time. */
function segmentFinder(segments: readonly MeetingTranscriptSegment[]): (time: number) => number {
  const order = segments.map((_, at) => at).toSorted((a, b) => (segments[a]?.start ?? 0) - (segments[b]?.start ?? 0));
  return (time) => {
    let [low, high] = [0, order.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((segments[order[middle]!]?.start ?? 0) <= time) low = middle + 1;
      else high = middle;
    }
    const at = order[low - 1] ?? -1;
    return time < (segments[at]?.end ?? 0) ? at : -1;
  };
}

/** What was said. The words go along with the sound until the user scrolls. */
export function MeetingTranscriptView({ meeting, hasSound }: { meeting: Meeting; hasSound: boolean }) {
  const { t } = useTranslation("meeting");
  const { segments_json, speaker_names, transcript_text } = meeting;
  const { segments, fallbackText, truncated } = useMemo(
    () =>
      parseMeetingTranscript(
        { segments_json, speaker_names, transcript_text },
        { nameless: (number) => t("speaker.nameless", { number }) },
      ),
    [segments_json, speaker_names, transcript_text, t],
  );
  const find = useMemo(() => segmentFinder(segments), [segments]);
  const spoken = usePlayback(({ phase, currentTime }) =>
    phase === "playing" || currentTime > 0 ? find(currentTime) : -1,
  );
  const scroller = useRef<HTMLDivElement>(null);
  const list = useRef<VirtualizerHandle>(null);
  const [isFollowing, setFollowing] = useState(true);
  useFollowedWords(scroller, list, isFollowing ? spoken : -1);
  const notice = truncated && <p className="px-6 py-3 text-footnote text-tertiary">{t("transcript.cut")}</p>;
  if (!segments.length) {
    return (
      <div className="min-h-0 flex-1 overflow-auto">
        {notice}
        {fallbackText ? (
          <div className="px-6 py-4 text-small text-secondary">
            <LongText text={fallbackText} />
          </div>
        ) : (
          !truncated && <p className="px-6 py-4 text-footnote text-tertiary">{t("transcript.none")}</p>
        )}
      </div>
    );
  }
  const leave = () => setFollowing(false);
  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      <div
        ref={scroller}
        data-meeting-transcript=""
        className="min-h-0 flex-1 overflow-auto py-3"
        onWheel={leave}
        onTouchMove={leave}
        onPointerDown={({ target, currentTarget }) => target === currentTarget && leave()}
      >
        {notice}
        <Virtualizer ref={list} data={segments} itemSize={ROW_PX} bufferSize={AHEAD_PX} scrollRef={scroller}>
          {(segment, at) => (
            <Segment
              key={at}
              segment={segment}
              isSpoken={at === spoken}
              hasSound={hasSound}
              onPlay={() => setFollowing(true)}
            />
          )}
        </Virtualizer>
      </div>
      {!isFollowing && spoken >= 0 && (
        <Button
          variant="outline"
          size="toolbar"
          className="motion-fade absolute bottom-4 left-1/2 -translate-x-1/2 bg-elevated shadow-float"
          onClick={() => setFollowing(true)}
        >
          {t("transcript.follow")}
        </Button>
      )}
    </div>
  );
}

/** Nothing moves as long as the words are in view. */
function useFollowedWords(
  scroller: RefObject<HTMLDivElement | null>,
  list: RefObject<VirtualizerHandle | null>,
  spoken: number,
): void {
  useEffect(() => {
    const rows = list.current;
    if (!rows || !scroller.current || spoken < 0) return;
    const top = rows.getItemOffset(spoken);
    const bottom = top + rows.getItemSize(spoken);
    const { scrollOffset, viewportSize } = rows;
    const isInView = top >= scrollOffset + ABOVE && bottom <= scrollOffset + viewportSize - BELOW;
    if (!isInView) rows.scrollToIndex(spoken, { align: "start", offset: -Math.min(viewportSize / 4, 160) });
  }, [list, scroller, spoken]);
}

type SegmentProps = { segment: MeetingTranscriptSegment; isSpoken: boolean; hasSound: boolean; onPlay: () => void };

const Segment = memo(
  function Segment({ segment, isSpoken, hasSound, onPlay }: SegmentProps) {
    const { t } = useTranslation("meeting");
    const player = useMeetingPlayer();
    const { tracks } = useSpeakers();
    const { speaker, displayName, start, text } = segment;
    const track = tracks.find((one) => one.speaker === speaker);
    const time = formatMeetingPlaybackTime(start);
    const play = () => {
      onPlay();
      player.playFrom(start);
    };
    return (
      <div className="px-6 pb-4">
        <div className="flex items-baseline gap-2 text-footnote">
          {track ? (
            <SpeakerName track={track} className="font-semibold" />
          ) : (
            displayName && <span className="font-semibold">{displayName}</span>
          )}
          {hasSound ? (
            <button
              type="button"
              aria-label={t("transcript.playFrom", { time })}
              className="cursor-pointer rounded-chip text-tertiary tabular-nums hover:text-accent"
              onClick={play}
            >
              {time}
            </button>
          ) : (
            <span className="text-tertiary tabular-nums">{time}</span>
          )}
        </div>
        <p
          className={cn(
            "text-small/[22px] [overflow-wrap:anywhere] whitespace-pre-wrap transition-colors",
            isSpoken ? "text-primary" : "text-secondary",
          )}
        >
          {isSpoken ? <SpokenText segment={segment} /> : text}
        </p>
      </div>
    );
  },
  (before, now) =>
    before.segment === now.segment && before.isSpoken === now.isSpoken && before.hasSound === now.hasSound,
);

/** Marks the word that is being said. */
function SpokenText({ segment: { text, start, end } }: { segment: MeetingTranscriptSegment }) {
  const words = useMemo(() => segmentTranscriptWords(text), [text]);
  const spoken = usePlayback(({ currentTime }) => meetingTranscriptWordIndex(text, start, end, currentTime, words));
  if (spoken < 0) return text;
  const before = words.slice(0, spoken).map((word) => word.text);
  const after = words.slice(spoken + 1).map((word) => word.text);
  return (
    <>
      {before.join("")}
      <mark className="rounded-[3px] bg-brand-soft text-primary shadow-[0_2px_0_var(--text-brand)]">
        {words[spoken]?.text}
      </mark>
      {after.join("")}
    </>
  );
}
