import { Image } from "lucide-react";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { counted } from "#src/utils/photos/counted.ts";
import type { YearSummary } from "#src/utils/photos/media-groups.ts";
import { TilePicture } from "../tiles/tile-picture.tsx";

type TimelineYearGridProps = {
  summaries: readonly YearSummary[];
  client: LocalServerClient;
  onOpen: (summary: YearSummary) => void;
};

const COVER = 640;

/** One card for each year. */
export function TimelineYearGrid({ summaries, client, onOpen }: TimelineYearGridProps) {
  const { t } = useTranslation("content");
  return (
    <ul className="grid min-h-0 flex-1 grid-cols-[repeat(auto-fill,minmax(220px,1fr))] content-start gap-x-4 gap-y-6 scroll-body py-5">
      {summaries.map((summary) => {
        const { year, count, cover, latestMonthTitle } = summary;
        const title = t("date.year", { y: year });
        const amount = t("photoAlbum.itemCount", counted(count));
        return (
          <li key={year}>
            <button
              type="button"
              data-tooltip-disabled="true"
              aria-label={`${title} ${amount}`}
              className="group block w-full cursor-pointer rounded-card text-start"
              onClick={() => onOpen(summary)}
            >
              <span className="block aspect-4/3 overflow-hidden rounded-card bg-fill">
                {cover ? (
                  <TilePicture client={client} item={cover} size={COVER} />
                ) : (
                  <span className="grid size-full place-items-center text-rest">
                    <Image className="size-6" aria-hidden />
                  </span>
                )}
              </span>
              <span className="mt-2 flex items-baseline justify-between gap-3">
                <span className="text-title font-semibold">{title}</span>
                <span className="text-footnote text-tertiary tabular-nums">{amount}</span>
              </span>
              <span className="block text-footnote text-secondary">{latestMonthTitle}</span>
            </button>
          </li>
        );
      })}
    </ul>
  );
}
