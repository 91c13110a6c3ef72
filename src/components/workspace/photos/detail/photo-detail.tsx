import { Pencil } from "lucide-react";
import { type CSSProperties, type ReactNode, useEffect, useRef, useState } from "react";
import { DevicePicture } from "#src/components/preview/device-picture.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { DesktopModuleHeader } from "#src/components/ui/window/desktop-module-header.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { BackToAlbums } from "../albums/back-to-albums.tsx";
import { PhotoGrid, type PhotoGridProps } from "../photo-grid.tsx";
import type { GridHandle } from "../timeline/media-timeline-grid.tsx";
import { PhotoTimelineScrubber } from "../timeline/photo-timeline-scrubber.tsx";
import { attachPhotoDetailScroll } from "./detail-scroll.ts";

/** The head with a picture of 112 px. */
const HERO_HEIGHT = 128;

/** What every page of pictures that has a head of its own gets from the library. */
export type DetailPageProps = {
  client: LocalServerClient;
  tileSize: number;
  belowTitleBar?: boolean | undefined;
  /** Another value reads everything anew. */
  refreshKey?: number;
  onBack: () => void;
};

type PhotoDetailProps = Omit<DetailPageProps, "tileSize" | "refreshKey"> & {
  /** Fills the square that it is given, large in the head and small in the bar. */
  renderPortrait: (size: number) => ReactNode;
  isRound?: boolean;
  backLabel?: string;
  /** Lies behind the head, hardly visible. */
  backdrop?: string | undefined;
  name: string;
  onRename?: (() => void) | undefined;
  subtitle: ReactNode;
  note?: ReactNode;
  actions?: ReactNode;
  /** In place of the pictures, when there are none. */
  instead?: ReactNode;
  grid: Omit<PhotoGridProps, "client" | "intro" | "onHandle">;
};

/** One head for all: an album, somebody, a scene or a place, with its pictures by day. It folds into the bar. */
export function PhotoDetail({ client, belowTitleBar, backLabel, onBack, instead, grid, ...head }: PhotoDetailProps) {
  const { renderPortrait, isRound = false, backdrop, name, onRename, subtitle, note, actions } = head;
  const { t } = useTranslation("content");
  const root = useRef<HTMLDivElement>(null);
  const [handle, setHandle] = useState<GridHandle>();
  const scroll = instead ? undefined : handle?.scroll;
  useEffect(() => {
    if (!root.current || !scroll) return undefined;
    const end = attachPhotoDetailScroll({ root: root.current, scroll, heroHeight: HERO_HEIGHT });
    return end;
  }, [scroll]);

  const frame = isRound ? "rounded-full" : "rounded-card";
  const hero = (
    <div
      className="relative flex items-center gap-6 overflow-clip ps-6 pe-6 max-sm:gap-4 max-sm:pe-2"
      style={{ height: HERO_HEIGHT }}
    >
      {backdrop && <Backdrop key={backdrop} client={client} src={backdrop} />}
      <span className={`relative size-28 shrink-0 overflow-hidden bg-fill text-rest max-sm:[zoom:calc(4/7)] ${frame}`}>
        {renderPortrait(112)}
      </span>
      <div className="relative min-w-0 flex-1 opacity-[calc(1-var(--photo-detail-progress,0))]">
        <h2 className="flex items-center gap-1.5 text-page font-semibold max-sm:text-title">
          <span dir="auto" className="truncate">
            {name}
          </span>
          {onRename && (
            <Button variant="ghost" size="icon-sm" aria-label={t("photoAlbum.people.edit")} onClick={onRename}>
              <Pencil className="size-3.5 text-rest" />
            </Button>
          )}
        </h2>
        <p className="truncate text-small text-secondary tabular-nums">{subtitle}</p>
        {note}
      </div>
    </div>
  );
  const intro = { height: HERO_HEIGHT, content: hero };
  return (
    <div
      ref={root}
      data-photo-detail=""
      tabIndex={-1}
      // The bar and the head below it are one, until pictures lie there.
      className="group/detail flex min-h-0 flex-1 flex-col outline-none not-data-folded:[&>header]:border-transparent"
      style={{ "--photo-detail-progress": 0 } as CSSProperties}
    >
      <DesktopModuleHeader
        titlebar={!belowTitleBar}
        start={
          <>
            <BackToAlbums label={backLabel} onBack={onBack} />
            <span
              aria-hidden
              className="-ms-4 flex min-w-0 items-center gap-2.5 opacity-(--photo-detail-progress) group-not-data-folded/detail:invisible"
            >
              <span className={`size-7 shrink-0 overflow-hidden bg-fill text-rest ${frame}`}>{renderPortrait(28)}</span>
              <span dir="auto" className="truncate text-small font-semibold">
                {name}
              </span>
            </span>
          </>
        }
        end={actions}
      />
      {instead ? (
        <>
          {hero}
          {instead}
        </>
      ) : (
        <div className="flex min-h-0 flex-1">
          <PhotoGrid {...grid} client={client} intro={intro} onHandle={setHandle} />
          <div className="flex pt-(--photo-detail-track-top)">
            <PhotoTimelineScrubber runs={grid.source.runs} grid={handle} />
          </div>
        </div>
      )}
    </div>
  );
}

/** It gives the head some of the colours of the cover. */
function Backdrop({ client, src }: { client: LocalServerClient; src: string }) {
  const [isBroken, setBroken] = useState(false);
  if (isBroken) return null;
  return (
    <span
      aria-hidden
      data-photo-hero-blur-backdrop=""
      className="pointer-events-none absolute inset-0 overflow-clip mask-r-from-40% mask-b-from-50%"
    >
      <DevicePicture
        client={client}
        src={src}
        className="absolute -inset-1.5 size-[calc(100%+12px)] max-w-none object-cover blur-[3px]"
        onError={() => setBroken(true)}
      />
      <span className="absolute inset-0 bg-surface opacity-88" />
    </span>
  );
}
