import { type KeyboardEvent, type MouseEvent, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import {
  cameraContentRect,
  cameraZonePointFromPress,
  cameraZonePolygonValid,
  type ZonePoint,
} from "#src/services/hardware/camera-zones.ts";

const STEP = 0.02;
const MOST = 16;
const MOVES: Readonly<Record<string, ZonePoint>> = {
  ArrowLeft: { x: -STEP, y: 0 },
  ArrowRight: { x: STEP, y: 0 },
  ArrowUp: { x: 0, y: -STEP },
  ArrowDown: { x: 0, y: STEP },
};
const within = (value: number) => Math.min(1, Math.max(0, Math.round(value * 1000) / 1000));

type ZoneEditorProps = { picture: string; points: readonly ZonePoint[]; onChange: (points: ZonePoint[]) => void };

/** The corners of a part of a picture, set by pressing into it, or with the arrow keys and Enter. */
export function ZoneEditor({ picture, points, onChange }: ZoneEditorProps) {
  const { t } = useTranslation("connections");
  const [size, setSize] = useState({ width: 16, height: 9 });
  const [cursor, setCursor] = useState<ZonePoint>();
  const add = (point: ZonePoint | undefined) => {
    if (point && points.length < MOST) onChange([...points, point]);
  };
  const onPress = ({ clientX, clientY, currentTarget, detail }: MouseEvent) => {
    // Keys set their corner by themselves.
    if (detail === 0) return;
    const box = currentTarget.getBoundingClientRect();
    add(cameraZonePointFromPress({ x: clientX - box.x, y: clientY - box.y }, size, box));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const move = MOVES[event.key];
    const at = cursor ?? { x: 0.5, y: 0.5 };
    if (move) {
      const far = event.shiftKey ? 5 : 1;
      setCursor({ x: within(at.x + move.x * far), y: within(at.y + move.y * far) });
    } else if (event.key === "Enter" || event.key === " ") add(at);
    else if (event.key === "Backspace") onChange(points.slice(0, -1));
    else return;
    event.preventDefault();
  };
  const rect = cameraContentRect(size, { width: 160, height: 90 }) ?? { x: 0, y: 0, width: 160, height: 90 };
  const place = ({ x, y }: ZonePoint) => ({ x: rect.x + x * rect.width, y: rect.y + y * rect.height });
  const isWrong = points.length >= 3 && !cameraZonePolygonValid(points);
  return (
    <div className="grid gap-2">
      <button
        type="button"
        aria-label={t("atHome.zone.label", { count: points.length })}
        aria-describedby="zone-how"
        className="relative block aspect-video w-full cursor-crosshair overflow-hidden rounded-card bg-black outline-offset-2"
        onClick={onPress}
        onKeyDown={onKeyDown}
      >
        <img
          src={picture}
          alt=""
          className="size-full object-contain"
          onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) => setSize({ width, height })}
        />
        <svg aria-hidden viewBox="0 0 160 90" className="absolute inset-0 size-full">
          <polygon
            points={points.map((point) => Object.values(place(point)).join()).join(" ")}
            className={cn("stroke-2", isWrong ? "fill-error/25 stroke-error" : "fill-accent/30 stroke-accent")}
            vectorEffect="non-scaling-stroke"
          />
          {points.map((point) => (
            <circle key={`${point.x} ${point.y}`} cx={place(point).x} cy={place(point).y} r={1.4} fill="white" />
          ))}
          {cursor && (
            <path
              d={`M${place(cursor).x - 4} ${place(cursor).y}h8m-4 -4v8`}
              stroke="white"
              vectorEffect="non-scaling-stroke"
              strokeWidth={2}
            />
          )}
        </svg>
      </button>
      <p
        id="zone-how"
        role={isWrong ? "alert" : undefined}
        className={cn("text-footnote", isWrong ? "text-error" : "text-tertiary")}
      >
        {t(isWrong ? "atHome.zone.wrong" : "atHome.zone.how")}
      </p>
      <div className="flex gap-2">
        <Button variant="outline" size="sm" disabled={!points.length} onClick={() => onChange(points.slice(0, -1))}>
          {t("atHome.zone.back")}
        </Button>
        <Button variant="ghost" size="sm" disabled={!points.length} onClick={() => onChange([])}>
          {t("atHome.zone.clear")}
        </Button>
      </div>
    </div>
  );
}
