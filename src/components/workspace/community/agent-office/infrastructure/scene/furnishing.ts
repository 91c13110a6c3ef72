import { projectTownLayout } from "../../application/projection.ts";
import { turnedOffset, type Point } from "../../domain/geometry.ts";
import type { TownLayoutObject, TownLayoutRug } from "../../domain/layout-record.ts";
import { groupOf, townWorkstations } from "../../editing/draft.ts";
import type { OfficeSpatialObject } from "../../domain/spatial-object.ts";
import type { LayoutEditor } from "../../editing/layout-editor.ts";
import { partitionWallOpenings } from "../../navigation/obstacles.ts";
import { selectionAt, type TownKnob, type TownSight } from "../../editing/pieces.ts";
import { FloorGrid } from "./floor-grid.ts";
import { PieceInHand, type PieceInHandOptions } from "./piece-in-hand.ts";

const DRAG_PIXELS = 4;
const FRESH_MS = 300;
const atOrigin = { x: 0, y: 0, z: 0 };

/** The same pieces as seen from one of them, so that their shape has a name wherever they stand. */
function around(root: TownLayoutObject, objects: readonly TownLayoutObject[]): TownLayoutObject[] {
  const near = (value: number) => Math.round(value * 1000) / 1000;
  return objects.map((object) => {
    const { x, z } = turnedOffset(
      object.position.x - root.position.x,
      object.position.z - root.position.z,
      -root.rotationY,
    );
    return {
      ...object,
      position: { x: near(x), y: near(object.position.y - root.position.y), z: near(z) },
      rotationY: near(object.rotationY - root.rotationY),
    };
  });
}

export interface FurnishingOptions extends PieceInHandOptions {
  editor: LayoutEditor;
  sightAt: (x: number, y: number) => TownSight | undefined;
  /** These pieces aren't seen at their old places. */
  hide: (ids: ReadonlySet<string>) => void;
  /** These pieces are somewhere else for now. */
  carry: (objects: readonly OfficeSpatialObject[]) => void;
}

/** Brings the pointer to the editor, and what the editor holds into the picture. */
export class Furnishing {
  readonly #options: FurnishingOptions;
  readonly #piece: PieceInHand;
  readonly #grid: FloorGrid;
  readonly #end: () => void;
  #shownAt = 0;
  #press: { id: number; x: number; y: number; isHolding: boolean; hasMoved: boolean } | undefined;

  constructor(options: FurnishingOptions) {
    const { editor } = options;
    this.#options = options;
    this.#piece = new PieceInHand(options);
    this.#grid = new FloorGrid(options.scene);
    this.#end = editor.subscribe(this.show);
    this.show();
  }

  /** Whether a seat isn't where somebody sat down on it. */
  isAway(slotId: string | undefined): boolean {
    return slotId !== undefined && [...this.#moved].some((id) => slotId.startsWith(`${id}:`));
  }
  #moved: ReadonlySet<string> = new Set();
  #findMoved(): void {
    const { carried, draft } = this.#options.editor.state;
    const standing = new Set(draft.layout.objects);
    this.#moved = new Set([
      ...draft.baseLayout.objects.filter((one) => !standing.has(one)).map(({ id }) => id),
      ...(carried?.objects ?? []).map(({ id }) => id),
    ]);
  }

  get isCarrying(): boolean {
    return this.#options.editor.state.carried !== null;
  }
  /** For a moment after each change, and until the piece and its outline can be drawn. */
  get isFresh(): boolean {
    return performance.now() - this.#shownAt < FRESH_MS || !this.#piece.isCompiled;
  }

  /** Also after the room was built anew. */
  readonly show = (): void => {
    this.#shownAt = performance.now();
    this.#findMoved();
    const { editor, hide, carry, ask } = this.#options;
    const { carried, placing, selection } = editor.state;
    if (carried || placing) this.#grid.show(editor.layout);
    else this.#grid.hide();
    const shown = carried?.selection ?? selection;
    const piece =
      carried?.rug ?? carried?.objects.find(({ id }) => id === shown?.id) ?? (shown && editor.pieceOf(shown));
    if (piece) this.#show(piece, carried?.objects, (carried?.issues.length ?? 0) > 0);
    else {
      this.#piece.hide();
      hide(new Set());
    }
    const { catalog } = editor.office;
    const away = carried?.objects.length ? { ...editor.layout, objects: [...carried.objects], rugs: [] } : undefined;
    carry(away ? projectTownLayout({ layout: away, catalog, room: editor.room }).spatialObjects : []);
    ask();
  };

  #show(
    piece: TownLayoutObject | TownLayoutRug,
    carried: readonly TownLayoutObject[] | undefined,
    isRefused: boolean,
  ): void {
    const { editor, hide } = this.#options;
    const { catalog } = editor.office;
    const isRug = "styleId" in piece;
    const objects = isRug ? [] : (carried ?? groupOf(editor.layout, piece.id));
    // A wall keeps the ways that doors cut into it.
    const isWall = !isRug && catalog.get(piece.definitionId)?.wallSegment !== undefined;
    const doors = isWall
      ? editor.layout.objects.filter((one) => catalog.get(one.definitionId)?.wallOpening && !objects.includes(one))
      : [];
    const layout = {
      ...editor.layout,
      objects: isRug ? [] : around(piece, [...objects, ...doors]),
      rugs: isRug ? [{ ...piece, position: atOrigin, rotationY: 0 }] : [],
    };
    const { spatialObjects: neighbours, rugs } = projectTownLayout({ layout, catalog, room: editor.room });
    // Each desk has the keys of its place.
    const stations = townWorkstations(editor.layout, catalog).map(({ id }) => id);
    const spatialObjects = neighbours.slice(0, objects.length).map((one) => {
      const { workstationSlot: slot } = one;
      return slot ? { ...one, workstationSlot: { ...slot, index: Math.max(0, stations.indexOf(one.id)) } } : one;
    });
    const openings = spatialObjects.map((one) => partitionWallOpenings(one, neighbours));
    const key = JSON.stringify([layout.objects.slice(0, objects.length), layout.rugs, openings]);
    this.#piece.show(key, { spatialObjects, neighbours, rugs });
    this.#piece.place({ ...piece.position, y: isRug ? 0 : piece.position.y }, piece.rotationY, isRefused);
    hide(new Set(isRug ? [piece.id] : objects.map(({ id }) => id)));
  }

  /** True when the pointer is ours from now on. */
  down({ button, pointerId }: PointerEvent, x: number, y: number): boolean {
    const { editor, sightAt } = this.#options;
    if (button !== 0 || this.#press) return button === 0;
    const sight = sightAt(x, y);
    if (!sight) return true;
    let isHolding = false;
    if (!editor.state.placing) {
      const { layout, office, state } = editor;
      const found = selectionAt(layout, sight, office.catalog) ?? null;
      if (found?.id !== state.selection?.id) editor.select(found);
      isHolding = found !== null;
    }
    this.#press = { id: pointerId, x, y, isHolding, hasMoved: false };
    return true;
  }

  move({ pointerId }: PointerEvent, x: number, y: number): void {
    const { editor, sightAt } = this.#options;
    const press = this.#press;
    const floor = sightAt(x, y)?.floor;
    if (!floor || (press && press.id !== pointerId)) return;
    if (editor.state.placing) return editor.carryTo(floor);
    if (!press?.isHolding) return;
    if (!press.hasMoved) {
      if (Math.hypot(x - press.x, y - press.y) < DRAG_PIXELS) return;
      press.hasMoved = true;
      editor.grab(sightAt(press.x, press.y)!.floor);
    }
    editor.carryTo(floor);
  }

  up(event: PointerEvent, x: number, y: number): void {
    const { editor } = this.#options;
    const press = this.#press;
    if (press?.id !== event.pointerId) return;
    this.#press = undefined;
    if (event.type !== "pointerup")
      return editor.state.carried && !editor.state.carried.isNew ? editor.cancel() : undefined;
    if (editor.state.placing) this.drop(x, y, event.shiftKey);
    else if (press.hasMoved) editor.drop();
  }

  /** Nothing sticks to a pointer that has gone. */
  letGo(): void {
    const { editor } = this.#options;
    if (!this.#press) return;
    this.#press = undefined;
    if (editor.state.carried && !editor.state.placing) editor.cancel();
  }

  pull(knob: TownKnob, x: number, y: number): void {
    this.#options.editor.pull(knob, this.#options.sightAt(x, y)?.floor);
  }

  carryTo(x: number, y: number): Point | undefined {
    const floor = this.#options.sightAt(x, y)?.floor;
    if (floor) this.#options.editor.carryTo(floor);
    return floor;
  }

  drop(x: number, y: number, isAnother = false): void {
    this.carryTo(x, y);
    this.#options.editor.drop({ isAnother });
  }

  dispose(): void {
    this.#end();
    this.#piece.dispose();
    this.#grid.dispose();
    this.#options.hide(new Set());
  }
}
