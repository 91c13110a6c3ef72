import { useEffect, useEffectEvent, useState, useSyncExternalStore } from "react";

export type TrackMetrics = { perPage: number; stride: number; maxScroll: number };
export type CarouselPaging = { overflow: boolean; pageCount: number; page: number; canPrev: boolean; canNext: boolean };
export const NO_PAGING: CarouselPaging = { overflow: false, pageCount: 1, page: 0, canPrev: false, canNext: false };

export const RECOMMENDED_AUTOPLAY_DELAY_MS = 6000;

/** Always from what is drawn, so that it never differs from it. */
export function measureTrack(track: HTMLElement): TrackMetrics | undefined {
  const first = track.firstElementChild;
  const visible = track.clientWidth;
  if (!first || visible <= 0) return undefined;
  const gap = Number.parseFloat(getComputedStyle(track).columnGap) || 0;
  const stride = first.getBoundingClientRect().width + gap;
  if (stride <= 0) return undefined;
  return {
    perPage: Math.max(1, Math.round((visible + gap) / stride)),
    stride,
    maxScroll: Math.max(0, track.scrollWidth - visible),
  };
}

/** The end of the track shows the first card once more, so it reads as the first page. */
export function readPaging(track: HTMLElement, cards: number): CarouselPaging {
  const metrics = measureTrack(track);
  if (!metrics || metrics.maxScroll <= 1) return NO_PAGING;
  const { perPage, stride, maxScroll } = metrics;
  const pageCount = Math.max(1, Math.ceil(cards / perPage));
  const at = Math.round(track.scrollLeft / (stride * perPage));
  const page = Math.abs(track.scrollLeft - maxScroll) <= 1 ? 0 : Math.min(Math.max(at, 0), pageCount - 1);
  return { overflow: true, pageCount, page, canPrev: pageCount > 1, canNext: pageCount > 1 };
}

class Autoplay {
  #timer: ReturnType<typeof setTimeout> | undefined;
  #advance: (() => void) | undefined;

  /** The result stops it. */
  start(advance: () => void): () => void {
    this.#advance = advance;
    this.restart();
    return () => {
      this.#advance = undefined;
      clearTimeout(this.#timer);
    };
  }

  restart(): void {
    clearTimeout(this.#timer);
    if (!this.#advance) return;
    this.#timer = setTimeout(() => {
      this.#advance?.();
      this.restart();
    }, RECOMMENDED_AUTOPLAY_DELAY_MS);
  }
}

/** Turns the pages after a quiet while. The result begins that while anew. */
export function useCarouselAutoplay(enabled: boolean, advance: () => void): () => void {
  const [autoplay] = useState(() => new Autoplay());
  const onTime = useEffectEvent(advance);
  useEffect(() => (enabled ? autoplay.start(() => onTime()) : undefined), [enabled, autoplay]);
  return () => autoplay.restart();
}

function follow(target: EventTarget, events: readonly string[], changed: () => void): () => void {
  for (const event of events) target.addEventListener(event, changed);
  return () => {
    for (const event of events) target.removeEventListener(event, changed);
  };
}

/** Somebody can see the window and works with it. */
export const useWindowActive = (): boolean =>
  useSyncExternalStore(
    (changed) => {
      const offs = [follow(window, ["focus", "blur"], changed), follow(document, ["visibilitychange"], changed)];
      return () => offs.forEach((off) => off());
    },
    () => document.visibilityState === "visible" && document.hasFocus(),
  );

const reduced = () => matchMedia("(prefers-reduced-motion: reduce)");
export const usePrefersReducedMotion = (): boolean =>
  useSyncExternalStore(
    (changed) => follow(reduced(), ["change"], changed),
    () => reduced().matches,
  );
