import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { MediaItem } from "#shared/media-item.ts";
import { DevicePicture, isDrawing, putOnWhite } from "#src/components/preview/device-picture.tsx";
import { OriginalPhoto } from "#src/components/preview/kinds/original-photo.tsx";
import { useDevicePlayUrl } from "#src/hooks/use-device-play-url.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { getPreviewThumbnailUrl, mediaKindOf } from "./media-kind.ts";
import { clampPan, clampPhotoScale, photoPreviewGeometry, type Point, type Size } from "./photo-geometry.ts";
import { useLoadAhead, useSettled, useSettledHiResThumb } from "./use-settled.ts";

export type PhotoView = Point & { scale: number; rotation: number };
export const FITTED: PhotoView = { scale: 1, x: 0, y: 0, rotation: 0 };

const [SMALL, LARGE] = [250, 1440];
/** From here on the large copy would be blurred. */
const CLOSE = 1.6;
/** Formats that every browser draws from the file itself. */
const DRAWN = /\.(?:jpe?g|png|webp|gif)$/i;
const SWIPE_PX = 60;

/** A camera held upright may have written its measures as if it lay. */
const isTurned = (copy: Size, told: Size): boolean => (copy.width - copy.height) * (told.width - told.height) < 0;

type PhotoStageProps = {
  client: LocalServerClient;
  item: MediaItem;
  /** They are probably looked at next. */
  neighbours?: readonly (MediaItem | undefined)[];
  /** How much room the picture before had: there is no other to be measured first. */
  room: Size | undefined;
  view: PhotoView;
  onView: (view: PhotoView) => void;
  onSize: (size: { natural: Size; viewport: Size }) => void;
  /** To the picture before (-1) or behind. */
  onStep: (by: number) => void;
  /** Lies over the picture and goes with it. */
  children: (size: Size) => ReactNode;
};

/** One picture as large as there is room. Its small copy is there at once, the sharp one takes its place. */
export function PhotoStage({
  client,
  item,
  neighbours = [],
  room,
  view,
  onView,
  onSize,
  onStep,
  children,
}: PhotoStageProps) {
  const { width = 0, height = 0 } = item.extensions ?? {};
  /** The size of the small copy, where it says more than the list. */
  const [seen, setSeen] = useState<Size>();
  const natural = useMemo(() => {
    if (!(width > 0 && height > 0)) return seen;
    return seen && isTurned(seen, { width, height }) ? { width: height, height: width } : { width, height };
  }, [width, height, seen]);
  /** The way to the device may have changed since. */
  const [failed, setFailed] = useState<string>();
  const picture = useRef<HTMLDivElement>(null);

  const small = getPreviewThumbnailUrl(client, item, SMALL);
  const isSettled = useSettled(item.path);
  const isClose = view.scale > CLOSE && DRAWN.test(item.filename);
  const original = useDevicePlayUrl(client, isClose ? item.path : undefined);
  const large = getPreviewThumbnailUrl(client, item, LARGE);
  const isVector = large !== undefined && isDrawing(large);
  const isLargeReady = useSettledHiResThumb(isVector ? undefined : large, isSettled);
  useLoadAhead(
    neighbours.map((one) =>
      one && mediaKindOf(one) === "image" ? getPreviewThumbnailUrl(client, one, LARGE) : undefined,
    ),
    isSettled && (isLargeReady || isVector),
  );
  const isOriginalReady = useSettledHiResThumb(original, isSettled);
  const sharp = isOriginalReady ? original : isLargeReady ? large : undefined;
  const hasOnlyFile = small !== undefined && failed === small && isSettled && !sharp;

  const stage = useRef<HTMLDivElement>(null);
  const viewport = useSize(stage, !hasOnlyFile, room);
  const geometry = photoPreviewGeometry(
    natural ?? viewport,
    viewport ?? { width: 0, height: 0 },
    view.rotation,
    view.scale,
  );
  // The picture may have become smaller since it was moved, or the view larger.
  const pan = geometry && viewport ? clampPan(view, geometry, viewport) : view;
  const tellSize = useEffectEvent(onSize);
  useEffect(() => {
    if (natural && viewport) tellSize({ natural, viewport });
  }, [natural, viewport]);

  const zoomAt = (factor: number, point: Point) => {
    if (!viewport || !geometry) return;
    const scale = clampPhotoScale(view.scale * factor);
    const grown = scale / view.scale;
    const size = { width: geometry.width * grown, height: geometry.height * grown };
    const moved = { x: point.x - (point.x - pan.x) * grown, y: point.y - (point.y - pan.y) * grown };
    onView({ ...view, scale, ...clampPan(moved, size, viewport) });
  };
  useWheel(stage, !hasOnlyFile, zoomAt);
  /** So far a finger has pulled it aside, on the way to the next one. */
  const [pulled, setPulled] = useState(0);
  const hands = useHands({
    canMove: view.scale > 1,
    onMove: (by) =>
      geometry &&
      viewport &&
      onView({ ...view, ...clampPan({ x: pan.x + by.x, y: pan.y + by.y }, geometry, viewport) }),
    onPinch: zoomAt,
    onPull: setPulled,
    onSwipe: onStep,
  });

  if (hasOnlyFile) return <OriginalPhoto client={client} path={item.path} filename={item.filename} size={item.size} />;
  return (
    <div
      ref={stage}
      data-photo-stage=""
      className={`relative size-full touch-none overflow-hidden ${view.scale > 1 ? "cursor-grab active:cursor-grabbing" : ""}`}
      onDoubleClick={(event) => zoomAt(view.scale > 1 ? 1 / view.scale : 2.5, fromMiddle(event, event.currentTarget))}
      {...hands}
    >
      {geometry && viewport && (
        <div
          ref={picture}
          className="absolute top-1/2 left-1/2"
          style={{
            width: geometry.fitted.width,
            height: geometry.fitted.height,
            transform: `translate(-50%, -50%) translate(${pan.x + pulled}px, ${pan.y}px) rotate(${view.rotation}deg) scale(${view.scale})`,
          }}
        >
          {small && !(isVector && sharp) && (
            <DevicePicture
              key={small}
              src={small}
              client={client}
              fit="contain"
              className="pointer-events-none absolute inset-0 size-full rounded-[2px] object-contain select-none"
              onLoad={() => {
                const drawn = picture.current?.querySelector("img");
                if (!drawn?.naturalWidth) return;
                const copy = { width: drawn.naturalWidth, height: drawn.naturalHeight };
                setSeen(width > 0 && height > 0 && !isTurned(copy, { width, height }) ? undefined : copy);
              }}
              onError={() => setFailed(small)}
            />
          )}
          {sharp && (
            <img
              src={sharp}
              alt={item.filename}
              draggable={false}
              className="pointer-events-none absolute inset-0 size-full rounded-[2px] object-contain select-none"
              onLoad={putOnWhite}
            />
          )}
          {children(geometry.fitted)}
        </div>
      )}
      {geometry && viewport && view.scale > 1 && small && (
        <Navigator
          geometry={geometry}
          view={{ ...view, ...pan }}
          picture={
            <DevicePicture
              src={small}
              client={client}
              fit="contain"
              className="size-full object-contain"
              onError={() => {}}
            />
          }
        />
      )}
    </div>
  );
}

type NavigatorProps = {
  geometry: NonNullable<ReturnType<typeof photoPreviewGeometry>>;
  view: PhotoView;
  picture: ReactNode;
};

/** The whole of a zoomed picture, with the part of it that is in view. */
function Navigator({ geometry, view, picture }: NavigatorProps) {
  const { navigator: map, width, height, visibleWidth, visibleHeight } = geometry;
  if (map.width <= 0 || map.height <= 0) return null;
  const left = (1 - visibleWidth) / 2 - view.x / width;
  const top = (1 - visibleHeight) / 2 - view.y / height;
  return (
    <div
      aria-hidden
      data-photo-map=""
      className="absolute right-4 bottom-4 overflow-hidden rounded-control bg-canvas shadow-float"
      style={{ width: map.width, height: map.height }}
    >
      <div
        className="absolute top-1/2 left-1/2"
        style={{
          width: map.imageWidth,
          height: map.imageHeight,
          transform: `translate(-50%, -50%) rotate(${view.rotation}deg)`,
        }}
      >
        {picture}
      </div>
      <div
        className="absolute rounded-[2px] border-2 border-over-photo"
        style={{
          left: `${left * 100}%`,
          top: `${top * 100}%`,
          width: `${visibleWidth * 100}%`,
          height: `${visibleHeight * 100}%`,
        }}
      />
    </div>
  );
}

/** Not a state, which would have each picture drawn twice. So whoever follows the element is told whether it is there. */
type Shown = React.RefObject<HTMLElement | null>;

function useSize(shown: Shown, isShown: boolean, known: Size | undefined): Size | undefined {
  const [size, setSize] = useState(known);
  const [isKnown] = useState(known !== undefined);
  // Known before the first frame, or each picture would begin with an empty one.
  useLayoutEffect(() => {
    const element = shown.current;
    if (!isShown || !element) return undefined;
    const measure = () => {
      const { clientWidth: width, clientHeight: height } = element;
      setSize((old) => (old?.width === width && old.height === height ? old : { width, height }));
    };
    // To measure, the browser has to lay out the whole page; the observer tells the size in any case.
    if (!isKnown) measure();
    const resized = new ResizeObserver(measure);
    resized.observe(element);
    return () => resized.disconnect();
  }, [shown, isShown, isKnown]);
  return size;
}

/** Where something happens, seen from the middle of the view. */
function fromMiddle({ clientX, clientY }: { clientX: number; clientY: number }, element: Element): Point {
  const { left, top, width, height } = element.getBoundingClientRect();
  return { x: clientX - left - width / 2, y: clientY - top - height / 2 };
}

function useWheel(shown: Shown, isShown: boolean, zoomAt: (factor: number, point: Point) => void): void {
  const zoom = useEffectEvent((event: WheelEvent, view: HTMLElement) => {
    event.preventDefault();
    // Two fingers on a touchpad come as small steps with the control key.
    const speed = event.ctrlKey ? 0.01 : 0.0022;
    zoomAt(Math.exp(-event.deltaY * speed), fromMiddle(event, view));
  });
  useEffect(() => {
    const element = shown.current;
    if (!isShown || !element) return undefined;
    const onWheel = (event: WheelEvent) => zoom(event, element);
    element.addEventListener("wheel", onWheel, { passive: false });
    return () => element.removeEventListener("wheel", onWheel);
  }, [shown, isShown]);
}

type Hands = {
  canMove: boolean;
  onMove: (by: Point) => void;
  onPinch: (factor: number, point: Point) => void;
  /** 0 once it is let go. */
  onPull: (by: number) => void;
  onSwipe: (by: number) => void;
};

/** One finger moves a zoomed picture or goes on to the next, two zoom. */
function useHands({ canMove, onMove, onPinch, onPull, onSwipe }: Hands) {
  const down = useRef(new Map<number, Point>());
  const start = useRef<Point>(undefined);
  const end = (event: React.PointerEvent<HTMLElement>) => {
    const from = start.current;
    down.current.delete(event.pointerId);
    start.current = undefined;
    onPull(0);
    if (canMove || !from || event.type !== "pointerup") return;
    const [x, y] = [event.clientX - from.x, event.clientY - from.y];
    if (Math.abs(x) > SWIPE_PX && Math.abs(x) > 2 * Math.abs(y)) onSwipe(x < 0 ? 1 : -1);
  };
  return {
    onPointerDown: (event: React.PointerEvent<HTMLElement>) => {
      // Words of the picture are marked, not moved.
      if (event.button !== 0 || (event.target as Element).closest("[data-photo-text] span")) return;
      event.currentTarget.setPointerCapture(event.pointerId);
      down.current.set(event.pointerId, { x: event.clientX, y: event.clientY });
      start.current = down.current.size === 1 ? { x: event.clientX, y: event.clientY } : undefined;
    },
    onPointerMove: (event: React.PointerEvent<HTMLElement>) => {
      const before = down.current.get(event.pointerId);
      if (!before) return;
      const now = { x: event.clientX, y: event.clientY };
      down.current.set(event.pointerId, now);
      const other = [...down.current].find(([id]) => id !== event.pointerId)?.[1];
      if (other) {
        const distance = (point: Point) => Math.hypot(point.x - other.x, point.y - other.y);
        const middle = { clientX: (now.x + other.x) / 2, clientY: (now.y + other.y) / 2 };
        if (distance(before) > 0) onPinch(distance(now) / distance(before), fromMiddle(middle, event.currentTarget));
      } else if (canMove) onMove({ x: now.x - before.x, y: now.y - before.y });
      else if (start.current) onPull(now.x - start.current.x);
    },
    onPointerUp: end,
    onPointerCancel: end,
  };
}
