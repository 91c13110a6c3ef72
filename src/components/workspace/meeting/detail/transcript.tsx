import { type KeyboardEvent, memo, type RefObject, useEffect, useId, useMemo, useRef, useState } from "react";
import { Virtualizer, type VirtualizerHandle } from "virtua";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { farPlace } from "#src/components/ui/far-place.ts";
import { takeFocusOnceDrawn } from "#src/components/ui/overlay/focus.ts";
import { LongText } from "#src/components/workspace/chat-content/long-text.tsx";
import { useMarkedRows } from "#src/hooks/use-marked-rows.tsx";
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
  const marked = useMarkedRows(scroller, segments.length);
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
      {/* All rows together are one stop, and the arrows lead from one to the next. */}
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions */}
      <div
        ref={scroller}
        data-meeting-transcript=""
        className="min-h-0 flex-1 overflow-auto pt-3 pb-6 [&:not(:focus-visible,:has(:focus-visible))]:mask-b-from-[calc(100%-24px)]"
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
        tabIndex={0}
        role="group"
        aria-label={t("tabTranscript")}
        onKeyDown={(event) => {
          if (moveByKey(event, list.current, segments.length)) leave();
        }}
        // A row that goes out of view takes along the name that is being typed for its speaker.
        onInput={leave}
        onWheel={leave}
        onTouchMove={leave}
        onPointerDown={({ target, currentTarget }) => target === currentTarget && leave()}
      >
        {notice}
        <Virtualizer
          ref={list}
          data={segments}
          itemSize={ROW_PX}
          bufferSize={AHEAD_PX}
          scrollRef={scroller}
          {...marked}
        >
          {(segment, at) => (
            <Segment
              key={at}
              at={at}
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

const ROW = "data-meeting-segment";

/** Answers whether the key led to another row, or to another button of the same one. */
function moveByKey(event: KeyboardEvent<HTMLElement>, rows: VirtualizerHandle | null, count: number): boolean {
  const { key, target, currentTarget: scroller } = event;
  // What a row opens has keys of its own, and reports them here, too.
  if (!rows || !(target instanceof HTMLElement) || !scroller.contains(target)) return false;
  const row = target.closest<HTMLElement>(`[${ROW}]`);
  if (key === "ArrowLeft" || key === "ArrowRight") {
    const buttons = [...(row?.querySelectorAll("button") ?? [])];
    const next = buttons[buttons.findIndex((button) => button === target) + (key === "ArrowLeft" ? -1 : 1)];
    next?.focus();
    if (next) event.preventDefault();
    return next !== undefined;
  }
  const { scrollOffset, viewportSize } = rows;
  const first = rows.findItemIndex(scrollOffset);
  const at = row ? Number(row.getAttribute(ROW)) : first - 1;
  const steps: Record<string, number> = { ArrowUp: at - 1, ArrowDown: at + 1 };
  const inView = rows.findItemIndex(scrollOffset + viewportSize) - first;
  const wanted = steps[key] ?? farPlace(key, at, { count, rows: inView });
  if (wanted === undefined) return false;
  event.preventDefault();
  const to = Math.min(Math.max(wanted, 0), count - 1);
  rows.scrollToIndex(to, { align: "nearest" });
  takeFocusOnceDrawn(() => {
    const found = scroller.querySelector(`[${ROW}="${to}"]`);
    return found?.querySelector("[data-play]") ?? found;
  });
  return true;
}

type SegmentProps = {
  at: number;
  segment: MeetingTranscriptSegment;
  isSpoken: boolean;
  hasSound: boolean;
  onPlay: () => void;
};

const Segment = memo(
  function Segment({ at, segment, isSpoken, hasSound, onPlay }: SegmentProps) {
    const { t } = useTranslation("meeting");
    const player = useMeetingPlayer();
    const { tracks } = useSpeakers();
    const id = useId();
    const { speaker, displayName, start, text } = segment;
    const track = tracks.find((one) => one.speaker === speaker);
    const time = formatMeetingPlaybackTime(start);
    const play = () => {
      onPlay();
      player.playFrom(start);
    };
    return (
      <div {...{ [ROW]: at }} tabIndex={-1} className="px-6 pb-4">
        <div className="flex items-baseline gap-2 text-footnote">
          {track ? (
            <SpeakerName id={`${id}-speaker`} track={track} className="font-semibold" tabIndex={-1} />
          ) : (
            displayName && (
              <span id={`${id}-speaker`} className="font-semibold">
                {displayName}
              </span>
            )
          )}
          {hasSound ? (
            <button
              type="button"
              tabIndex={-1}
              data-play=""
              aria-label={t("transcript.playFrom", { time })}
              aria-describedby={`${id}-speaker ${id}-words`}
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
          id={`${id}-words`}
          className={cn(
            "text-small/[1.375rem] [overflow-wrap:anywhere] whitespace-pre-wrap transition-colors",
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
