import { Play } from "lucide-react";
import { memo, type UIEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import type { MediaItem } from "#shared/media-item.ts";
import { PictureOr } from "#src/components/preview/device-picture.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { FileTypeIcon } from "#src/components/preview/file-type-icon.tsx";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { getPreviewThumbnailUrl, mediaKindOf } from "./media-kind.ts";
import type { MediaSequence } from "./media-sequence.ts";
import { followHands, LED } from "./strip-hands.ts";

const [THUMB, GAP] = [64, 4];
const STEP = THUMB + GAP;
/** Beside those that can be seen. */
const SPARE = 4;
const PASSING_MS = 100;

type FilmstripProps = {
  client: LocalServerClient;
  sequence: MediaSequence;
  place: number;
  onSelect: (place: number) => void;
};

/** The pictures around the one in view. However many there are, only those in the strip are elements of the page. */
export function Filmstrip({ client, sequence, place, onSelect }: FilmstripProps) {
  const [strip, setStrip] = useState<HTMLElement | null>(null);
  const [range, setRange] = useState({ first: place - 12, end: place + 12 });
  const { total } = sequence;
  const isPlaced = useRef(false);
  useLayoutEffect(() => {
    const follow = () => {
      if (!strip?.hasAttribute(LED)) strip?.scrollTo({ left: place * STEP });
    };
    if (!strip) return undefined;
    if (!isPlaced.current) follow();
    isPlaced.current = true;
    // The picture itself is painted first: to scroll, the browser has to lay out the whole page.
    let painted: ReturnType<typeof setTimeout> | undefined;
    const frame = requestAnimationFrame(() => {
      painted = setTimeout(follow);
    });
    return () => {
      cancelAnimationFrame(frame);
      clearTimeout(painted);
    };
  }, [strip, place]);
  // The same for all that is drawn, so that a step draws only the two thumbs that change.
  const latest = useRef(onSelect);
  useLayoutEffect(() => {
    latest.current = onSelect;
  });
  const [select] = useState(() => (at: number) => latest.current(at));
  const centre = useEffectEvent((at: number) => onSelect(Math.max(0, Math.min(total - 1, at))));
  useEffect(() => (strip ? followHands(strip, STEP, (at) => centre(at)) : undefined), [strip]);

  const look = ({ currentTarget: { scrollLeft, clientWidth } }: UIEvent<HTMLElement>) => {
    const [middle, half] = [scrollLeft / STEP, clientWidth / STEP / 2];
    const [first, end] = [Math.floor(middle - half) - SPARE, Math.ceil(middle + half) + SPARE];
    setRange((now) => (now.first === first && now.end === end ? now : { first, end }));
  };
  const first = Math.max(0, range.first);
  const shown = Array.from({ length: Math.max(0, Math.min(range.end, total) - first) }, (_, at) => first + at);
  const missing = shown.filter((at) => !sequence.item(at)).join();
  useEffect(() => {
    if (!missing) return undefined;
    // What flies by isn't asked for.
    const timer = setTimeout(() => void sequence.load(missing.split(",").map(Number)), PASSING_MS);
    return () => clearTimeout(timer);
  }, [missing, sequence]);

  return (
    <div
      ref={setStrip}
      data-filmstrip=""
      className="h-24 shrink-0 [container-type:inline-size] touch-none overflow-x-scroll overflow-y-hidden [scrollbar-width:none]"
      onScroll={look}
    >
      <div className="relative h-full" style={{ width: `calc(100cqw + ${Math.max(0, total - 1) * STEP}px)` }}>
        {shown.map((at) => (
          <FilmstripThumb
            key={at}
            item={sequence.item(at)}
            index={at}
            active={at === place}
            client={client}
            onSelect={select}
          />
        ))}
      </div>
    </div>
  );
}

type ThumbProps = {
  item: MediaItem | undefined;
  index: number;
  active: boolean;
  client: LocalServerClient;
  onSelect: (place: number) => void;
};

const FilmstripThumb = memo(function FilmstripThumb({ item, index, active, client, onSelect }: ThumbProps) {
  const address = item && getPreviewThumbnailUrl(client, item, 250);
  return (
    <button
      type="button"
      data-thumb=""
      data-idx={index}
      aria-label={item?.filename}
      aria-current={active}
      tabIndex={active ? 0 : -1}
      className={cn(
        "absolute top-4 size-16 cursor-pointer overflow-hidden rounded-[6px] bg-fill transition-opacity",
        active ? "ring-2 ring-over-photo ring-offset-2 ring-offset-canvas" : "opacity-60 hover:opacity-100",
      )}
      style={{ left: `calc(50cqw - ${THUMB / 2}px + ${index * STEP}px)` }}
      onClick={() => onSelect(index)}
    >
      {item && (
        <PictureOr
          src={address}
          client={client}
          className="pointer-events-none size-full object-cover"
          instead={
            <span className="grid size-full place-items-center">
              <FileTypeIcon name={item.filename} fileType={item.file_type} />
            </span>
          }
        />
      )}
      {item && mediaKindOf(item) === "video" && (
        <Play className="absolute right-1 bottom-1 size-3.5 fill-current text-over-photo" aria-hidden />
      )}
    </button>
  );
});
