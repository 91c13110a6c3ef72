import { Heart, Maximize2 } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, memo, type ReactNode, useRef, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/content.ts";
import { withCommas } from "#src/utils/with-commas.ts";
import { PhotoLiveIcon } from "./glyphs.tsx";
import { setPhotoMediaHover, usePhotoMediaHover } from "./media-hover.ts";
import { photoMediaDuration, type PhotoMediaKind } from "./photo-media-kind.ts";
import { PhotoMediaMotion } from "./photo-media-motion.tsx";
import { PhotoTileSelection } from "./photo-tile-selection.tsx";
import "./selection.css";

export type PhotoMediaTileProps = {
  /** The device and the path: only one plays at a time. */
  mediaKey: string;
  name: string;
  /** What else there is to say of it, for who can't see it. */
  description?: string | undefined;
  kind: PhotoMediaKind;
  durationMs?: number | undefined;
  /** Asked only when it plays. */
  getMotionSource: () => string;
  selectionId: string;
  selected: boolean;
  /** Something is selected, so that a press selects. */
  selecting?: boolean | undefined;
  favorite: boolean;
  onPreview?: (() => void) | undefined;
  onToggleSelect?: (() => void) | undefined;
  onToggleFavorite?: (() => void) | undefined;
  /** Decides between selecting and looking at it. */
  onCoverPress: (event: MouseEvent<HTMLElement>) => void;
  testId?: string | undefined;
  className?: string | undefined;
  /** One tile of a grid can be reached by Tab; the arrows lead to the others. */
  tabIndex?: number | undefined;
  children: ReactNode;
};

/** The pointer passes over many on its way. */
const REST_MS = 150;
const BUTTON =
  "grid size-6 cursor-pointer place-items-center rounded-full bg-black/40 text-over-photo hover:bg-shade-photo [&_svg]:size-3.5";
/** A white sign that stands out from any picture, also from a white one. */
const SIGN = "text-over-photo [filter:drop-shadow(0_0_1px_var(--shade-photo))_drop-shadow(0_0_1px_var(--shade-photo))]";

/** One picture or film in a grid, with what can be done to it at once. */
export const PhotoMediaTile = memo(function PhotoMediaTile(props: PhotoMediaTileProps) {
  const { mediaKey, name, kind, selectionId, selected, favorite, tabIndex = 0 } = props;
  const { t } = useTranslation("content");
  const tile = useRef<HTMLDivElement>(null);
  const resting = useRef<ReturnType<typeof setTimeout>>(undefined);
  const [isNear, setNear] = useState(false);
  const [told, setTold] = useState<number>();
  const isPlaying = usePhotoMediaHover(mediaKey, tile);
  const facts = [
    selected && t("photoAlbum.isSelected"),
    favorite && t("photoAlbum.isFavorite"),
    props.description,
  ].filter((one) => typeof one === "string");
  const duration = kind === "video" ? photoMediaDuration(props.durationMs ?? told) : undefined;

  const enter = () => {
    setNear(true);
    if (kind !== "image") resting.current = setTimeout(() => setPhotoMediaHover(mediaKey, true), REST_MS);
  };
  const leave = () => {
    setNear(false);
    clearTimeout(resting.current);
    setPhotoMediaHover(mediaKey, false);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== " " || !props.onToggleSelect) return;
    event.preventDefault();
    props.onToggleSelect();
  };
  return (
    <div
      ref={tile}
      data-photo-selectable={selectionId}
      data-selected={selected || undefined}
      data-testid={props.testId}
      className={cn("relative size-full overflow-hidden bg-fill select-none", props.className)}
      onPointerEnter={enter}
      onPointerLeave={leave}
    >
      <button
        type="button"
        data-photo-drag-select=""
        data-tooltip-disabled="true"
        data-photo-cover=""
        aria-label={name}
        // oxlint-disable-next-line jsx-a11y/role-supports-aria-props -- newer than the linter's list, and for any role
        aria-description={withCommas(facts) || undefined}
        tabIndex={tabIndex}
        // Light and dark side by side can be seen on any picture.
        className="block size-full cursor-pointer -outline-offset-3 focus-visible:outline-over-photo focus-visible:after:pointer-events-none focus-visible:after:absolute focus-visible:after:inset-0.75 focus-visible:after:inset-ring-2 focus-visible:after:inset-ring-shade-photo"
        onClick={props.onCoverPress}
        onKeyDown={onKeyDown}
      >
        {props.children}
      </button>
      {isPlaying && kind !== "image" && (
        <PhotoMediaMotion source={props.getMotionSource()} gif={kind === "animated"} onDuration={setTold} />
      )}
      {props.onToggleSelect && <PhotoTileSelection name={name} selected={selected} onToggle={props.onToggleSelect} />}
      {isNear && props.onPreview && (
        <button
          type="button"
          tabIndex={-1}
          aria-label={t("photoAlbum.actions.open")}
          className={cn(BUTTON, "absolute top-1 right-1")}
          onClick={props.onPreview}
        >
          <Maximize2 aria-hidden />
        </button>
      )}
      {(favorite || (isNear && props.onToggleFavorite)) && (
        <button
          type="button"
          tabIndex={-1}
          aria-label={t(favorite ? "photoAlbum.actions.unfavorite" : "photoAlbum.actions.favorite")}
          aria-pressed={favorite}
          className={cn("absolute bottom-1.5 left-1.5 cursor-pointer", SIGN, favorite && "[&_svg]:fill-current")}
          onClick={props.onToggleFavorite}
        >
          <Heart className="size-4" aria-hidden />
        </button>
      )}
      {kind === "live" && (
        <span className={cn("pointer-events-none absolute right-1.5 bottom-1", SIGN)}>
          <PhotoLiveIcon off={!isPlaying} />
        </span>
      )}
      {duration && (
        <span className="pointer-events-none absolute right-1 bottom-1 rounded-chip bg-shade-photo px-1 text-caption font-medium text-over-photo tabular-nums">
          {duration}
        </span>
      )}
    </div>
  );
});

/**
 * Selecting where something is selected already, else looking at it. The grid's mark is read only now. The Enter key always
 * opens, as the blank selects.
 */
export function pressOnCover(
  event: MouseEvent<HTMLElement>,
  {
    isSelecting = false,
    onToggleSelect,
    onPreview,
  }: { isSelecting?: boolean } & Record<"onToggleSelect" | "onPreview", () => void>,
): void {
  const isMarked = event.currentTarget.closest('[data-selection-active="true"]') !== null;
  const isByKey = event.detail === 0;
  if (!isByKey && (isSelecting || isMarked)) onToggleSelect();
  else onPreview();
}
