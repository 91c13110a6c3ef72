import { memo } from "react";
import type { MediaItem } from "#shared/media-item.ts";
import { cn } from "#src/components/ui/class-names.ts";
import { playAddressOf } from "#src/hooks/use-device-play-url.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { momentText } from "#src/utils/moment-text.ts";
import { photoMediaKind } from "../tiles/photo-media-kind.ts";
import { PhotoMediaTile, pressOnCover } from "../tiles/photo-media-tile.tsx";
import { PhotoTileSelection } from "../tiles/photo-tile-selection.tsx";
import { TilePicture } from "../tiles/tile-picture.tsx";

/** What can be done to the picture at a place. It stays the same while the grid moves. */
export type TileActions = {
  open: (place: number) => void;
  toggle: (place: number) => void;
  toggleFavorite: (item: MediaItem) => void;
};

type TimelineMediaTileProps = {
  client: LocalServerClient;
  /** None while the device hasn't told what stands here. */
  item: MediaItem | undefined;
  place: number;
  id: string;
  selected: boolean;
  favorite: boolean;
  /** It can only be selected. */
  isChoice: boolean;
  canSelect: boolean;
  /** Of the small picture, in pixels of the screen. */
  size: number;
  waits: boolean;
  isReachable: boolean;
  actions: TileActions;
};

const LOOK = "rounded-[2px]";

/** One tile of the timeline. */
export const TimelineMediaTile = memo(function TimelineMediaTile({
  client,
  item,
  place,
  id,
  selected,
  favorite,
  isChoice,
  canSelect,
  size,
  waits,
  isReachable,
  actions,
}: TimelineMediaTileProps) {
  const toggle = canSelect ? () => actions.toggle(place) : undefined;
  if (!item)
    return (
      <div
        data-photo-selectable={id}
        data-selected={selected || undefined}
        className={cn("relative size-full bg-fill", LOOK)}
      >
        {toggle && <PhotoTileSelection selected={selected} onToggle={toggle} />}
      </div>
    );
  const open = () => actions.open(place);
  const onPreview = isChoice || !canSelect ? undefined : open;
  return (
    <PhotoMediaTile
      mediaKey={`${client.deviceSn}:${item.path}`}
      name={item.filename}
      description={isReachable && item.taken_at > 0 ? momentText(item.taken_at * 1000) : undefined}
      kind={item.path.startsWith("/") ? photoMediaKind(item) : "image"}
      durationMs={item.extensions?.duration}
      getMotionSource={() => playAddressOf(client, item.path)}
      selectionId={id}
      selected={selected}
      favorite={favorite}
      onPreview={onPreview}
      onToggleSelect={toggle}
      onToggleFavorite={isChoice || !canSelect ? undefined : () => actions.toggleFavorite(item)}
      onCoverPress={(event) =>
        pressOnCover(event, { onToggleSelect: toggle ?? open, onPreview: onPreview ?? toggle ?? open })
      }
      testId={`media-tile-${item.uni_key ?? item.path}`}
      className={LOOK}
      tabIndex={isReachable ? 0 : -1}
    >
      <TilePicture key={item.path} client={client} item={item} size={size} waits={waits} />
    </PhotoMediaTile>
  );
});
