import { Map as MapIcon } from "lucide-react";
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

export const PhotoMapPreviewFallback = () => (
  <span className="grid size-full place-items-center bg-fill text-rest">
    <MapIcon className="size-8" strokeWidth={1.25} aria-hidden />
  </span>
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
