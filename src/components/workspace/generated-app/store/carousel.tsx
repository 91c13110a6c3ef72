import { ChevronLeft, ChevronRight } from "lucide-react";
import { useLayoutEffect, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/apps.ts";
import type { RecommendedAppItem } from "#src/stores/app-store/sources.ts";
import type { CardAction } from "./card-action.ts";
import { RecommendedAppCard } from "./card.tsx";
import {
  measureTrack,
  NO_PAGING,
  readPaging,
  useCarouselAutoplay,
  usePrefersReducedMotion,
  useWindowActive,
} from "./paging.ts";

/** So many are worth turning through; the list has all. */
const MOST_CARDS = 8;

type RecommendedAppsProps = {
  items: readonly RecommendedAppItem[];
  photosName: string;
  hintId: string | undefined;
  blocked: boolean;
  onAction: (item: RecommendedAppItem, action: CardAction) => void;
};

/** Apps of the store, one at a time. */
export function RecommendedApps({ items, ...card }: RecommendedAppsProps) {
  const { t } = useTranslation(["common", "apps"]);
  const [track, setTrack] = useState<HTMLDivElement | null>(null);
  const [paging, setPaging] = useState(NO_PAGING);
  const [isHeld, setHeld] = useState({ pointer: false, focus: false });
  const isActive = useWindowActive();
  const isStill = usePrefersReducedMotion();
  const cards = items.slice(0, MOST_CARDS);
  const count = cards.length;
  const read = () => {
    if (track) setPaging((before) => same(before, readPaging(track, count)));
  };
  useLayoutEffect(() => {
    if (!track) return undefined;
    const observer = new ResizeObserver(() => setPaging((before) => same(before, readPaging(track, count))));
    observer.observe(track);
    return () => observer.disconnect();
  }, [track, count]);

  const turnTo = (page: number, slides: boolean) => {
    const metrics = track && measureTrack(track);
    if (!track || !metrics) return;
    track.scrollTo({
      left: page * metrics.stride * metrics.perPage,
      behavior: slides && !isStill ? "smooth" : "instant",
    });
  };
  const isPlaying = paging.pageCount > 1 && !isHeld.pointer && !isHeld.focus && isActive && !isStill;
  const restart = useCarouselAutoplay(isPlaying, () => {
    // From the copy at the end to the first card itself, which looks the same.
    if (paging.page === 0) turnTo(0, false);
    turnTo(paging.page + 1, true);
  });
  const go = (step: number) => turnTo((paging.page + step + paging.pageCount) % paging.pageCount, false);
  if (!count) return null;
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- it only rests while somebody is there
    <section
      aria-label={t("apps:store.title")}
      className="group/carousel relative"
      onPointerEnter={() => setHeld((now) => ({ ...now, pointer: true }))}
      onPointerLeave={() => setHeld((now) => ({ ...now, pointer: false }))}
      onFocus={() => setHeld((now) => ({ ...now, focus: true }))}
      onBlur={({ currentTarget, relatedTarget }) =>
        currentTarget.contains(relatedTarget) || setHeld((now) => ({ ...now, focus: false }))
      }
    >
      <div
        ref={setTrack}
        className="flex snap-x snap-mandatory gap-2 overflow-x-auto rounded-card [scrollbar-width:none]"
        onScroll={() => {
          read();
          restart();
        }}
      >
        {cards.map((item) => (
          <div key={item.key} className="w-full shrink-0 snap-start">
            <RecommendedAppCard item={item} {...card} />
          </div>
        ))}
        {cards[0] && count > 1 && (
          <div aria-hidden inert className="w-full shrink-0 snap-start">
            <RecommendedAppCard item={cards[0]} {...card} />
          </div>
        )}
      </div>
      {paging.overflow && (
        <>
          <CarouselArrow
            direction="previous"
            label={t("apps:store.previous")}
            disabled={!paging.canPrev}
            onClick={() => go(-1)}
          />
          <CarouselArrow
            direction="next"
            label={t("apps:store.next")}
            disabled={!paging.canNext}
            onClick={() => go(1)}
          />
          <CarouselDots count={paging.pageCount} page={paging.page} onSelect={(page) => turnTo(page, false)} />
        </>
      )}
    </section>
  );
}

const same = <T extends object>(before: T, next: T): T =>
  JSON.stringify(before) === JSON.stringify(next) ? before : next;

type CarouselArrowProps = {
  direction: "previous" | "next";
  label: string;
  disabled: boolean;
  onClick: () => void;
};

const CarouselArrow = ({ direction, label, disabled, onClick }: CarouselArrowProps) => (
  <button
    type="button"
    aria-label={label}
    aria-disabled={disabled}
    className={cn(
      "pointer-events-none absolute top-1/2 grid max-xl:hidden size-8 -translate-y-1/2 cursor-pointer place-items-center rounded-full text-rest opacity-0 transition-opacity group-hover/carousel:pointer-events-auto group-hover/carousel:opacity-100 hover:text-primary focus-visible:pointer-events-auto focus-visible:opacity-100 aria-disabled:text-tertiary/50",
      direction === "previous" ? "-left-10" : "-right-10",
    )}
    onClick={() => disabled || onClick()}
  >
    {direction === "previous" ? (
      <ChevronLeft aria-hidden className="size-5" />
    ) : (
      <ChevronRight aria-hidden className="size-5" />
    )}
  </button>
);

type CarouselDotsProps = { count: number; page: number; onSelect: (page: number) => void };

function CarouselDots({ count, page, onSelect }: CarouselDotsProps) {
  const { t } = useTranslation(["common", "apps"]);
  return (
    <div className="pointer-events-none absolute inset-x-0 bottom-1.5 flex justify-center max-sm:justify-start max-sm:pl-2">
      {Array.from({ length: count }, (_, at) => (
        <button
          key={at}
          type="button"
          aria-label={t("apps:store.page", { page: at + 1 })}
          aria-current={at === page}
          className="group/dot pointer-events-auto grid size-6 cursor-pointer place-items-center rounded-chip"
          onClick={() => onSelect(at)}
        >
          <span className="size-1.5 rounded-full bg-white opacity-40 transition-opacity group-aria-[current=true]/dot:opacity-100" />
        </button>
      ))}
    </div>
  );
}

/** Holds the place of the first card, so that nothing jumps when it comes. */
export function RecommendedAppsSkeleton() {
  const { t } = useTranslation(["common", "apps"]);
  return (
    <section aria-label={t("apps:store.title")} aria-busy>
      <Skeleton className="aspect-[908/302] min-h-32 w-full rounded-card" />
    </section>
  );
}
