import { type KeyboardEvent, type PointerEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { useTranslation } from "#src/i18n/content.ts";
import { type Day, monthKey, monthOf, partsOf } from "#src/utils/photos/capture-time.ts";
import type { DayRun } from "#src/utils/photos/day-runs.ts";
import { fullDateOf } from "#src/utils/photos/photo-dates.ts";
import {
  type MonthSpan,
  scrollTopToFraction,
  type Segment,
  segmentAtFraction,
  segmentsOf,
} from "#src/utils/photos/scrubber.ts";
import type { GridHandle } from "./media-timeline-grid.tsx";

/** So long after the last movement the date goes. */
const DATE_MS = 900;
/** Years that would stand closer are left out. */
const LEAST_DISTANCE = 18;

type PhotoTimelineScrubberProps = { runs: readonly DayRun[]; grid: GridHandle | undefined };

/** The whole library on one line: each month is as long as it has pictures, and every point of it can be reached. */
export function PhotoTimelineScrubber({ runs, grid }: PhotoTimelineScrubberProps) {
  const { t } = useTranslation("content");
  const track = useRef<HTMLDivElement>(null);
  const [height, setHeight] = useState(0);
  const [now, setNow] = useState<{ position: number; day: Day }>({ position: 0, day: 0 });
  const [isMoving, setMoving] = useState(false);
  const drag = useRef<number>(undefined);
  const segments = useMemo(() => segmentsOf(runs), [runs]);
  const spans = useMemo(() => (grid ? monthSpans(grid) : []), [grid]);

  useLayoutEffect(() => {
    const element = track.current;
    if (!element) return;
    const observer = new ResizeObserver(() => setHeight(element.clientHeight));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  useEffect(() => {
    if (!grid) return;
    const { scroll, places, lead } = grid;
    let frame: number | undefined;
    let rest: ReturnType<typeof setTimeout> | undefined;
    const measure = () => {
      frame = undefined;
      const { scrollTop, clientHeight, scrollHeight } = scroll;
      const viewport = { height: clientHeight, maxScrollTop: scrollHeight - clientHeight, hasMore: false };
      const position = scrollTopToFraction(segments, spans, scrollTop, viewport);
      const day = places.groupAt(places.placeAt(Math.max(scrollTop - lead, 0)))?.day ?? 0;
      setNow((old) => (old.position === position && old.day === day ? old : { position, day }));
    };
    const onScroll = () => {
      setMoving(true);
      clearTimeout(rest);
      rest = setTimeout(() => setMoving(false), DATE_MS);
      frame ??= requestAnimationFrame(measure);
    };
    measure();
    scroll.addEventListener("scroll", onScroll, { passive: true });
    return () => {
      scroll.removeEventListener("scroll", onScroll);
      if (frame !== undefined) cancelAnimationFrame(frame);
      clearTimeout(rest);
    };
  }, [grid, segments, spans]);

  if (!grid || !segments.length) return <div ref={track} className="w-19 shrink-0" />;
  const seek = (position: number) => {
    const found = segmentAtFraction(segments, position);
    if (!found) return;
    if (position >= 1) grid.toEnd();
    else grid.scrollTo(placeIn(runs, found.segment, found.within));
  };
  const seekPointer = ({ clientY }: PointerEvent) => {
    const box = track.current?.getBoundingClientRect();
    if (box) seek(Math.min(Math.max((clientY - box.top) / box.height, 0), 1));
  };
  const onPointerDown = (event: PointerEvent<HTMLDivElement>) => {
    if (event.button !== 0) return;
    event.preventDefault();
    event.currentTarget.focus({ preventScroll: true });
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = event.pointerId;
    // A year's name stands for its newest month.
    const year = (event.target as HTMLElement).dataset["year"];
    const segment = segments.find((each) => each.isYearStart && each.year === year);
    if (segment) grid.scrollTo(placeIn(runs, segment, 0));
    else seekPointer(event);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const at = segments.findIndex(({ key }) => key === monthKey(now.day));
    const years = segments.filter(({ isYearStart }) => isYearStart);
    const year = years.findIndex((each) => each.year === segments[at]?.year);
    const next: Record<string, Segment | undefined> = {
      ArrowDown: segments[at + 1],
      ArrowUp: segments[Math.max(at - 1, 0)],
      PageDown: years[year + 1] ?? segments.at(-1),
      PageUp: years[Math.max(year - 1, 0)],
      Home: segments[0],
      End: segments.at(-1),
    };
    const segment = next[event.key];
    if (!segment) return;
    event.preventDefault();
    grid.scrollTo(placeIn(runs, segment, 0));
  };

  return (
    <div className="relative w-19 shrink-0 pt-4 pb-4">
      <div
        ref={track}
        role="slider"
        tabIndex={0}
        aria-orientation="vertical"
        aria-label={t("photoAlbum.track")}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={Math.round(now.position * 100)}
        aria-valuetext={fullDateOf(now.day)}
        className="relative h-full cursor-pointer touch-none rounded-control text-caption text-tertiary tabular-nums select-none"
        onPointerDown={onPointerDown}
        onPointerMove={(event) => event.pointerId === drag.current && seekPointer(event)}
        onLostPointerCapture={() => {
          drag.current = undefined;
        }}
        onKeyDown={onKeyDown}
      >
        {yearMarks(segments, height).map(({ year, cumStart }) => (
          <span
            key={year}
            data-year={year}
            // The thumb doesn't strike it out.
            className={`absolute right-4 -mt-2 transition-opacity ${Math.abs(cumStart - now.position) * height < 10 ? "opacity-0" : ""}`}
            style={{ top: `${cumStart * 100}%` }}
          >
            {year}
          </span>
        ))}
        <span
          aria-hidden
          className="pointer-events-none absolute right-4 -mt-0.5 h-1 w-7 rounded-full bg-primary"
          style={{ top: `${now.position * 100}%` }}
        />
        {isMoving && (
          <span
            data-scroll-date=""
            className="pointer-events-none absolute right-13 z-10 -translate-y-1/2 rounded-control bg-elevated px-2.5 py-1.5 font-medium whitespace-nowrap text-primary shadow-float"
            style={{ top: `${now.position * 100}%` }}
          >
            {fullDateOf(now.day)}
          </span>
        )}
      </div>
    </div>
  );
}

function yearMarks(segments: readonly Segment[], height: number): Segment[] {
  let last = -Infinity;
  return segments.filter(({ isYearStart, cumStart }) => {
    if (!isYearStart || cumStart * height - last < LEAST_DISTANCE) return false;
    last = cumStart * height;
    return true;
  });
}

function monthSpans({ places: { groups, height }, lead }: GridHandle): MonthSpan[] {
  const spans: MonthSpan[] = [];
  let month: Day | undefined;
  for (const [at, { day, top }] of groups.entries()) {
    const bottom = (groups[at + 1]?.top ?? height) + lead;
    const last = spans.at(-1);
    if (last && month === monthOf(day)) last.bottom = bottom;
    else spans.push({ key: monthKey(day), top: spans.length ? top + lead : 0, bottom });
    month = monthOf(day);
  }
  return spans;
}

/** The picture that lies so far into a month. */
function placeIn(runs: readonly DayRun[], { key, count }: Segment, within: number): number {
  let first = 0;
  for (const run of runs) {
    if (monthKey(run.day) === key) return first + Math.min(Math.floor(within * count), count - 1);
    first += run.count;
  }
  return 0;
}

/** The newest picture of a year or month. */
export function firstOf(runs: readonly DayRun[], key: string): number {
  let first = 0;
  for (const { day, count } of runs) {
    if (monthKey(day).startsWith(key) || (day && String(partsOf(day).y) < key.slice(0, 4))) return first;
    first += count;
  }
  return 0;
}
