import { useMemo, useState } from "react";
import { languageTag } from "#src/i18n/content.ts";
import { rememberTileSourceFallback } from "#src/utils/photos/map/detect-tile-source.ts";
import {
  fallbackTileSource,
  resolveTileSource,
  staticMapTiles,
  type TileSourceChoice,
} from "#src/utils/photos/map/tile-sources.ts";

const ZOOM = 9;

type PhotoMapPreviewProps = {
  /** In WGS-84. */
  center: { lat: number; lng: number };
  tileSource: TileSourceChoice;
  size?: number;
};

/** A map of nowhere: a lake, a park and some roads. */
export const PhotoMapPreviewFallback = () => (
  <svg aria-hidden viewBox="0 0 200 200" preserveAspectRatio="xMidYMid slice" className="size-full bg-fill">
    <path className="fill-success/15" d="M0 0h62c8 26-10 44-34 47-14 2-21 8-28 14z" />
    <path className="fill-info/20" d="M70 92c6-26 52-34 70-14s6 48-16 55-60-8-54-41z" />
    <g className="fill-none stroke-surface" strokeWidth="6">
      <path d="M0 78c42 6 60-22 92-36s74-14 108-42M34 200c4-44 24-62 66-60s74-8 100-34M150 0c-6 54 22 90 16 200" />
    </g>
  </svg>
);

/** A small map that stands still, out of a few pictures. */
export function PhotoMapPreview({ center: { lat, lng }, tileSource, size = 200 }: PhotoMapPreviewProps) {
  const key = `${tileSource.name} ${tileSource.switched} ${lat} ${lng}`;
  const [tried, setTried] = useState({ key, choice: tileSource, hasFailed: false });
  const { choice, hasFailed } = tried.key === key ? tried : { choice: tileSource, hasFailed: false };
  const language = languageTag();
  const tiles = useMemo(() => {
    const source = resolveTileSource(choice.name, language);
    return staticMapTiles({ lat, lng, zoom: ZOOM, width: size, height: size, source });
  }, [choice.name, language, lat, lng, size]);
  const fail = () => {
    if (hasFailed) return;
    const next = fallbackTileSource(choice);
    if (next) rememberTileSourceFallback(next);
    setTried({ key, choice: next ?? choice, hasFailed: !next });
  };
  if (hasFailed || !tiles.length) return <PhotoMapPreviewFallback />;
  return (
    <span
      data-tile-source={choice.name}
      className="relative block overflow-hidden bg-[#e8ecf1] saturate-50"
      style={{ width: size, height: size }}
    >
      {tiles.map((tile) => (
        <img
          key={`${choice.name} ${tile.key}`}
          src={tile.url}
          alt=""
          aria-hidden
          draggable={false}
          className="absolute max-w-none"
          style={{ left: tile.left, top: tile.top, width: tile.size, height: tile.size }}
          onError={fail}
        />
      ))}
    </span>
  );
}
