import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from "react";
import { Slider } from "#src/components/ui/slider.tsx";
import { useTranslation } from "#src/i18n/profile.ts";
import { type Framing, type Measures, mostZoom, reframed, squareOf } from "#src/utils/avatar/crop.ts";

/** Sides of the frame in pixels. */
const FRAME = 280;
const STEP = 0.05;
const ZOOM_STEP = 1.15;

const keys: Record<string, { x?: number; y?: number; by?: number }> = {
  ArrowLeft: { x: -STEP },
  ArrowRight: { x: STEP },
  ArrowUp: { y: -STEP },
  ArrowDown: { y: STEP },
  "+": { by: ZOOM_STEP },
  "=": { by: ZOOM_STEP },
  "-": { by: 1 / ZOOM_STEP },
};

type CropViewProps = {
  address: string;
  picture: Measures;
  framing: Framing;
  onChange: (framing: Framing) => void;
  round: boolean;
};

/** The part of a picture that is taken: by dragging, wheel, slider or keys. */
export function CropView({ address, picture, framing, onChange, round }: CropViewProps) {
  const { t } = useTranslation("profile");
  const frame = useRef<HTMLButtonElement>(null);
  const [last, setLast] = useState<{ x: number; y: number }>();
  const change = (by: Parameters<typeof reframed>[2]) => onChange(reframed(framing, picture, by));
  const latest = useRef(change);
  useEffect(() => {
    latest.current = change;
  });
  useEffect(() => {
    const element = frame.current;
    // React's own listener may not keep the page behind from scrolling.
    const turn = (event: WheelEvent) => {
      event.preventDefault();
      latest.current({ by: Math.exp(-event.deltaY / 400) });
    };
    element?.addEventListener("wheel", turn, { passive: false });
    return () => element?.removeEventListener("wheel", turn);
  }, []);

  const drag = (event: PointerEvent) => {
    if (!last) return;
    change({ x: (last.x - event.clientX) / FRAME, y: (last.y - event.clientY) / FRAME });
    setLast({ x: event.clientX, y: event.clientY });
  };
  const press = (event: KeyboardEvent) => {
    const by = keys[event.key];
    if (!by) return;
    event.preventDefault();
    change(by);
  };
  const square = squareOf(framing, picture);
  const scale = FRAME / square.size;
  return (
    <div className="grid justify-items-center gap-4">
      <button
        ref={frame}
        type="button"
        aria-label={t("avatar.part")}
        className="relative cursor-grab touch-none overflow-hidden rounded-card bg-fill outline-offset-2 select-none active:cursor-grabbing"
        style={{ width: FRAME, height: FRAME }}
        onPointerDown={(event) => {
          event.currentTarget.setPointerCapture(event.pointerId);
          setLast({ x: event.clientX, y: event.clientY });
        }}
        onPointerMove={drag}
        onPointerUp={() => setLast(undefined)}
        onPointerCancel={() => setLast(undefined)}
        onKeyDown={press}
      >
        <img
          src={address}
          alt=""
          draggable={false}
          className="absolute max-w-none origin-top-left"
          style={{
            width: picture.width * scale,
            height: picture.height * scale,
            left: -square.x * scale,
            top: -square.y * scale,
          }}
        />
        {round && (
          <span
            aria-hidden
            className="pointer-events-none absolute inset-0 rounded-full shadow-[0_0_0_999px_var(--avatar-shade)] [--avatar-shade:rgb(0_0_0/0.45)]"
          />
        )}
      </button>
      <Slider
        ariaLabel={t("avatar.zoom")}
        min={1}
        max={mostZoom(picture)}
        step="any"
        value={framing.zoom}
        disabled={mostZoom(picture) === 1}
        className="w-70"
        onChange={(zoom) => change({ by: zoom / framing.zoom })}
      />
    </div>
  );
}
