import { Ban, Minus, Plus, RotateCcw, RotateCw, Trash2 } from "lucide-react";
import { Fragment, type ReactNode, useEffect, useLayoutEffect, useRef } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { IconTooltip } from "#src/components/ui/icon-tooltip.tsx";
import { Select } from "#src/components/ui/select.tsx";
import { uiLocale, useTranslation } from "#src/i18n/furnishing.ts";
import { objectAreas } from "../application/reachability.ts";
import { townAreaCorners, type Point } from "../domain/geometry.ts";
import type { TownLayoutObject, TownLayoutRug } from "../domain/layout-record.ts";
import { groupOf } from "../editing/draft.ts";
import { type LayoutEditor, TOWN_RUG_SIDE } from "../editing/layout-editor.ts";
import { anchorOf, handlesOf, type TownHandle } from "../editing/pieces.ts";
import type { TownSceneAdapter } from "../infrastructure/scene/adapter.ts";
import { refusalText, selectionName } from "./names.ts";
import { useEditorState } from "./use-editor.ts";

interface ToolsProps {
  editor: LayoutEditor;
  scene: TownSceneAdapter;
}
/** What stands over the piece that is selected or carried. It follows the picture, frame by frame. */
export function SelectionTools({ editor, scene }: ToolsProps) {
  const { t } = useTranslation("furnishing");
  const { carried, selection, isKeyed, refusal, fault, draft, placing } = useEditorState(editor);
  const { catalog } = editor.office;
  const shown = carried?.selection ?? selection;
  const piece =
    carried?.rug ?? carried?.objects.find(({ id }) => id === shown?.id) ?? (shown ? editor.pieceOf(shown) : undefined);
  const objects = carried?.objects ?? (piece && !("styleId" in piece) ? groupOf(draft.layout, piece.id) : []);
  const anchor = piece && ("styleId" in piece ? { ...piece.position, y: 0.3 } : anchorOf(objects, catalog));
  const isRefused = (carried?.issues.length ?? 0) > 0;
  const issue = carried?.issues[0] ?? (carried ? undefined : fault);
  const now = refusal ?? (issue && { issue });
  const tools = useRef<HTMLDivElement>(null);
  const keyed = isKeyed && selection ? editor.pieceOf(selection)?.position : undefined;
  useEffect(() => {
    if (keyed && tools.current)
      scene.reveal(keyed, { top: 2 * ABOVE, bottom: coveredBelow(tools.current) + ABOVE, aside: ABOVE });
  }, [scene, keyed]);
  const hint = carried ? undefined : placing ? t("hint") : selection && isKeyed ? t("keys") : undefined;
  const shut = carried || !fault ? [] : [fault.objectId, ...(fault.otherObjectIds ?? [])];
  return (
    <div ref={tools} className="pointer-events-none absolute inset-0 z-5 overflow-hidden">
      <p role="status" className="sr-only">
        {selection && selectionName(t, draft.layout, selection, catalog)}
      </p>
      {piece && <Footprint piece={piece} objects={objects} scene={scene} editor={editor} isRefused={isRefused} />}
      {shut.map((id) => {
        const own = draft.layout.objects.find((one) => one.id === id);
        return own && <Footprint key={id} piece={own} objects={[own]} scene={scene} editor={editor} isRefused />;
      })}
      {piece && !carried?.isNew && !isRefused && (
        <Handles piece={piece} editor={editor} scene={scene} isHeld={carried !== null} />
      )}
      {anchor && !carried && (
        <At scene={scene} point={anchor} isOver>
          <Toolbar piece={piece} editor={editor} />
        </At>
      )}
      {(now ?? hint) && (
        <At scene={scene} point={now ? anchor : undefined} isBelow={anchor !== undefined}>
          <div
            role="status"
            className="flex items-center gap-2 rounded-control bg-elevated px-3 py-1.5 text-footnote font-medium whitespace-nowrap shadow-float"
          >
            {now && <Ban aria-hidden className="size-4 text-error" />}
            {now ? refusalText(t, now, draft.layout, catalog) : hint}
          </div>
        </At>
      )}
    </div>
  );
}

/** Calls it now and after every frame of the picture. */
function useFrames(scene: TownSceneAdapter, place: () => void): void {
  const latest = useRef(place);
  useLayoutEffect(() => {
    latest.current = place;
    place();
  });
  useEffect(() => scene.drawn.add(() => latest.current()), [scene]);
}

interface AtProps {
  scene: TownSceneAdapter;
  point: Point | undefined;
  isOver?: boolean;
  isBelow?: boolean;
  children: ReactNode;
}
const LEAST_PIXELS = 28;
const EDGE = 16;
const ABOVE = 84;
const REASON = 44;
/** How much the furniture at the lower edge covers. */
function coveredBelow(area: HTMLElement): number {
  const shelf = area.parentElement?.querySelector<HTMLElement>("[data-furnishing-shelf]");
  return shelf ? area.clientHeight - shelf.offsetTop + EDGE / 2 : EDGE;
}
/** Beside a point of the office, but always within sight. Without a point it stands in the middle. */
function At({ scene, point, isOver = false, isBelow = false, children }: AtProps) {
  const box = useRef<HTMLDivElement>(null);
  useFrames(scene, () => {
    const own = box.current;
    const area = own?.parentElement;
    if (!own || !area) return;
    const { offsetWidth: width, offsetHeight: height } = own;
    // Below the tools a reason has room.
    const lowest = area.clientHeight - coveredBelow(area) - height - (isOver ? REASON : 0);
    const middle = { x: area.clientWidth / 2, y: lowest };
    const { x, y } = (point && scene.project(point)) ?? middle;
    const top = isOver ? y - height : isBelow ? y + 70 : y;
    const left = Math.max(EDGE, Math.min(area.clientWidth - width - EDGE, x - width / 2));
    const down = Math.max(ABOVE, Math.min(lowest, top));
    own.style.transform = `translate(${Math.round(left)}px, ${Math.round(down)}px)`;
  });
  return (
    <div ref={box} className="absolute top-0 left-0">
      {children}
    </div>
  );
}

interface PieceProps extends ToolsProps {
  piece: TownLayoutObject | TownLayoutRug;
}
/** The floor that a piece covers, with a cross over it where it can't stand. */
function Footprint({
  piece,
  objects,
  scene,
  editor,
  isRefused,
}: PieceProps & { objects: readonly TownLayoutObject[]; isRefused: boolean }) {
  const group = useRef<SVGGElement>(null);
  const { catalog } = editor.office;
  const areas =
    "styleId" in piece
      ? [{ centerX: piece.position.x, centerZ: piece.position.z, ...piece }]
      : objects.flatMap((object) => objectAreas(object, catalog)?.physical ?? []);
  useFrames(scene, () => {
    for (const [index, polygon] of [...(group.current?.querySelectorAll("polygon") ?? [])].entries()) {
      const area = areas[index];
      const corners = area ? townAreaCorners(area).flatMap(({ x, z }) => scene.project({ x, y: 0.02, z }) ?? []) : [];
      polygon.setAttribute("points", corners.map(({ x, y }) => `${x.toFixed(1)},${y.toFixed(1)}`).join(" "));
    }
    const cross = group.current?.querySelector("path");
    const middle = scene.project({ ...piece.position, y: piece.position.y + 0.4 });
    if (cross && middle) cross.setAttribute("transform", `translate(${middle.x} ${middle.y})`);
  });
  const isRug = "styleId" in piece;
  if (!isRefused && !isRug) return null;
  return (
    <svg aria-hidden className="absolute inset-0 size-full">
      <g
        ref={group}
        className={isRefused ? "fill-danger stroke-danger" : "fill-none stroke-accent"}
        fillOpacity={0.3}
        strokeWidth={2}
      >
        {areas.map((_, index) => (
          <polygon // They have no names, and never change their order.
            key={index}
          />
        ))}
        {isRefused && (
          <path d="M-16-12 16 12M16-12-16 12" className="stroke-white" strokeWidth={5} strokeLinecap="round" />
        )}
      </g>
    </svg>
  );
}

function Handles({ piece, editor, scene, isHeld }: PieceProps & { isHeld: boolean }) {
  const { t } = useTranslation("furnishing");
  const layer = useRef<HTMLDivElement>(null);
  const handles = handlesOf(piece, editor.office.catalog);
  useFrames(scene, () => {
    const places = handles.flatMap(({ at }) => scene.project(at) ?? []);
    const [one, opposite] = [places[0], places[places.length / 2]];
    // On something small they would hide it. What is in the hand stays there.
    const isSmall = !isHeld && one && opposite && Math.hypot(one.x - opposite.x, one.y - opposite.y) < LEAST_PIXELS;
    for (const [index, knob] of [...(layer.current?.children ?? [])].entries()) {
      const place = places[index];
      (knob as HTMLElement).hidden = !place || isSmall === true;
      if (place) (knob as HTMLElement).style.transform = `translate(${place.x}px, ${place.y}px) translate(-50%, -50%)`;
    }
  });
  const placeOf = ({ clientX, clientY }: { clientX: number; clientY: number }): [number, number] => {
    const area = layer.current!.getBoundingClientRect();
    return [clientX - area.left, clientY - area.top];
  };
  const nameOf = ({ kind }: TownHandle) => t(`handle.${kind}`);
  return (
    <div ref={layer} className="absolute inset-0">
      {handles.map((knob) => (
        <div
          key={Object.values(knob.handle).join()}
          title={isHeld ? undefined : nameOf(knob.handle)}
          data-furnishing-handle={Object.values(knob.handle).join()}
          className="pointer-events-auto absolute top-0 left-0 grid size-7 cursor-grab touch-none place-items-center active:cursor-grabbing"
          onPointerDown={(event) => {
            if (event.button !== 0) return;
            event.currentTarget.setPointerCapture(event.pointerId);
            scene.furnishing?.pull(knob, ...placeOf(event));
          }}
          onPointerMove={(event) =>
            event.currentTarget.hasPointerCapture(event.pointerId) && scene.furnishing?.carryTo(...placeOf(event))
          }
          onPointerUp={() => editor.drop()}
          onLostPointerCapture={() => editor.cancel()}
        >
          <span className="size-3 rotate-45 border-2 border-accent bg-white shadow-control" />
        </div>
      ))}
    </div>
  );
}

function Toolbar({ piece, editor }: { piece: TownLayoutObject | TownLayoutRug; editor: LayoutEditor }) {
  const { t } = useTranslation("furnishing");
  const isRug = "styleId" in piece;
  const definition = isRug ? undefined : editor.office.catalog.get(piece.definitionId);
  const scale = isRug ? 1 : (piece.scale?.x ?? 1);
  const range = definition?.uniformScale;
  const wall = definition?.wallSegment;
  const metres = (value: number, digits = 1) =>
    value.toLocaleString(uiLocale(), { minimumFractionDigits: digits, maximumFractionDigits: digits });
  const stepper = (label: string, value: string, change: (direction: -1 | 1) => void, [down, up] = [true, true]) => (
    <>
      <Line />
      <div role="group" aria-label={label} className="flex items-center">
        <Tool label={t("smaller")} icon={<Minus />} onClick={() => change(-1)} disabled={!down} />
        <span className="min-w-12 text-center text-footnote font-medium tabular-nums">{value}</span>
        <Tool label={t("larger")} icon={<Plus />} onClick={() => change(1)} disabled={!up} />
      </div>
    </>
  );
  return (
    <div
      role="toolbar"
      className="pointer-events-auto flex items-center gap-0.5 rounded-card bg-elevated p-1 shadow-float"
    >
      {editor.canTurn(piece) && (
        <>
          <Tool label={t("left")} icon={<RotateCcw />} onClick={() => editor.turn(-1)} />
          <Tool label={t("right")} icon={<RotateCw />} onClick={() => editor.turn(1)} />
        </>
      )}
      {range &&
        stepper(
          t("handle.scale"),
          t("percent", { value: Math.round(scale * 100) }),
          (direction) => editor.scaleTo(scale + direction * range.step),
          within(scale, range.min, range.max, range.step),
        )}
      {isRug &&
        (["width", "depth"] as const).map((side) => (
          <Fragment key={side}>
            {stepper(
              t(side),
              metres(piece[side], 2),
              (direction) => editor.resizeRug({ ...piece, [side]: piece[side] + direction * TOWN_RUG_SIDE.step }),
              within(piece[side], TOWN_RUG_SIDE.least, TOWN_RUG_SIDE.most, TOWN_RUG_SIDE.step),
            )}
          </Fragment>
        ))}
      {wall &&
        wall.resizable !== false &&
        stepper(t("width"), metres(wall.baseLength * scale), (direction) => editor.lengthen(direction), [
          wall.baseLength * scale > wall.minLength + 0.001,
          wall.baseLength * scale < wall.maxLength - 0.001,
        ])}
      {wall && !isRug && (
        <div className="ml-1 w-36">
          <Select
            value={piece.wallDisplayMode ?? "full"}
            ariaLabel={t("wall.label")}
            options={(["full", "plinth", "hidden"] as const).map((value) => ({ value, label: t(`wall.${value}`) }))}
            onChange={(mode) => editor.setWallDisplay(mode)}
          />
        </div>
      )}
      <Line />
      <Tool label={t("delete")} icon={<Trash2 />} onClick={() => editor.remove()} />
    </div>
  );
}
/** Whether there is a step down, and one up: a hundredth of it is none. */
const within = (value: number, least: number, most: number, step: number): [boolean, boolean] => [
  value > least + step / 100,
  value < most - step / 100,
];
const Line = () => <span aria-hidden className="mx-1 h-5 w-px bg-line" />;
function Tool({
  label,
  icon,
  onClick,
  disabled = false,
}: {
  label: string;
  icon: ReactNode;
  onClick: () => void;
  disabled?: boolean;
}) {
  return (
    <IconTooltip label={label}>
      <Button size="icon-sm" variant="ghost" aria-label={label} onClick={onClick} disabled={disabled}>
        {icon}
      </Button>
    </IconTooltip>
  );
}
