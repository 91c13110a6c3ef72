import { Listeners } from "#shared/listeners.ts";
import type { FloorPoint, Point } from "../domain/geometry.ts";
import type { TownLayout, TownLayoutObject, TownLayoutRug } from "../domain/layout-record.ts";
import type { OfficeRoomLayout } from "../domain/room-layout.ts";
import type { OfficeWallDisplayMode } from "../domain/spatial-object.ts";
import {
  instantiateTownOfficeObjectItem,
  instantiateTownOfficeRugItem,
  townOfficeCatalogItem,
} from "../modules/catalog-items.ts";
import type { TownFurnitureCatalog } from "../modules/furniture.ts";
import {
  applyTownLayoutCommand,
  groupOf,
  redoTownLayoutDraft,
  renamedDraft,
  townWorkstations,
  undoTownLayoutDraft,
  type TownEditFailure,
  type TownLayoutCommand,
  type TownLayoutDraft,
} from "./draft.ts";
import { rootOf, selectablePieces, type TownHandle, type TownKnob, type TownSelection } from "./pieces.ts";
import {
  officePlacementContext,
  settledPosition,
  townPlacementIssuesAddedSinceBaseline,
  tryMove,
  validateTownPlacement,
  validateTownRug,
  wallOf,
  type TownPlacementContext,
  type TownPlacementIssue,
} from "./placement.ts";
import { lengthenedWall, meetingPlace, pulledRug, pulledScale, pulledWall, type WallChange } from "./pulling.ts";
import { resizedOffice, townRoomOf, type TownOfficeSizeLimits } from "./resize.ts";

/** A piece in the user's hand: as it would be if it were let go now. */
export interface CarriedPiece {
  selection: TownSelection;
  /** The whole set; empty for a rug. */
  objects: readonly TownLayoutObject[];
  rug?: TownLayoutRug;
  issues: readonly TownPlacementIssue[];
  isNew: boolean;
}
export type TownRefusal =
  | { code: TownEditFailure | "desk-needed" | "layout-limit" }
  | { issue: TownPlacementIssue }
  /** These pieces have no place in an office of another size. */
  | { displaced: readonly TownSelection[] };
export interface LayoutEditorState {
  draft: TownLayoutDraft;
  selection: TownSelection | null;
  /** Somebody without a pointer has selected it. */
  isKeyed: boolean;
  /** The item of the catalogue that is being placed. */
  placing: string | null;
  carried: CarriedPiece | null;
  /** Why the last wish wasn't fulfilled. */
  refusal: TownRefusal | null;
  /** What is wrong with the office as it stands now: it can't be saved like that. */
  fault: TownPlacementIssue | null;
}
export interface LayoutEditorOffice {
  catalog: TownFurnitureCatalog;
  stationCount: number;
  /** So many agents need a desk. */
  agentCount: number;
  limits: TownOfficeSizeLimits;
}
const QUARTER = Math.PI / 2;
/** In metres. */
export const TOWN_RUG_SIDE = { least: 0.5, most: 12, step: 0.25 } as const;

/** Where a piece is, and how large. */
const measuresOf = (piece: TownLayoutObject | TownLayoutRug): number[] => [
  piece.position.x,
  piece.position.y,
  piece.position.z,
  piece.rotationY,
  ...("styleId" in piece ? [piece.width, piece.depth] : [piece.scale?.x ?? 1]),
];
/** Nobody sees less than a millimetre. */
const looksAlike = (one: TownLayoutObject | TownLayoutRug, other: TownLayoutObject | TownLayoutRug): boolean => {
  const measures = measuresOf(other);
  return measuresOf(one).every((value, index) => Math.abs(value - measures[index]!) < 0.001);
};

/** What somebody does to an office: panel and scene call it, and both show its state. It knows neither of them. */
export class LayoutEditor {
  readonly office: LayoutEditorOffice;
  readonly #listeners = new Listeners();
  #state: LayoutEditorState;
  #surroundings: { room: OfficeRoomLayout; context: TownPlacementContext; of: string } | undefined;
  /** From the pointer to the piece that it holds, or to the end that it pulls. */
  #grip: FloorPoint = { x: 0, z: 0 };
  #pulled: { handle: TownHandle; command: TownLayoutCommand | undefined } | undefined;

  constructor(draft: TownLayoutDraft, office: LayoutEditorOffice) {
    this.office = office;
    this.#state = { draft, selection: null, isKeyed: false, placing: null, carried: null, refusal: null, fault: null };
  }

  get state(): LayoutEditorState {
    return this.#state;
  }
  get layout(): TownLayout {
    return this.#state.draft.layout;
  }
  subscribe = (listener: () => void): (() => void) => this.#listeners.add(listener);

  get room(): OfficeRoomLayout {
    return this.#around().room;
  }
  #around() {
    const { bounds } = this.layout;
    const of = Object.values(bounds).join();
    if (this.#surroundings?.of !== of) {
      const room = townRoomOf({ bounds }, this.office.stationCount);
      this.#surroundings = { of, room, context: officePlacementContext(room, this.office.catalog) };
    }
    return this.#surroundings;
  }

  select(selection: TownSelection | null): void {
    this.#pulled = undefined;
    this.#set({ selection, isKeyed: false, carried: null, placing: null, refusal: null });
  }

  #lastSelected: string | undefined;
  /** From the piece that was selected last to the next one, or to the one before it, for whoever has no pointer. */
  selectNext(direction: -1 | 1): void {
    const pieces = selectablePieces(this.layout, this.office.catalog);
    const last = pieces.findIndex(({ id }) => id === this.#lastSelected);
    const next = (direction < 0 ? Math.max(last, 0) : last) + direction;
    this.select(pieces.at(next % pieces.length) ?? null);
    this.#set({ isKeyed: true });
  }

  /** Something new; once more for the same ends it. */
  startPlacing(itemId: string): void {
    const isAgain = this.#state.placing === itemId;
    this.select(null);
    if (!isAgain && townOfficeCatalogItem(itemId)) this.#set({ placing: itemId });
  }

  /** The piece in the hand follows the pointer. */
  carryTo(floor: Point): void {
    const { placing, carried } = this.#state;
    const held = { x: floor.x + this.#grip.x, y: floor.y, z: floor.z + this.#grip.z };
    if (this.#pulled) this.#pullTo(held);
    else if (carried) this.#carry(carried, held);
    else if (placing) this.#carry(this.#newPiece(placing), floor);
  }

  #newPiece(itemId: string): CarriedPiece {
    const item = townOfficeCatalogItem(itemId)!;
    this.#grip = { x: 0, z: 0 };
    if (item.kind === "rug") {
      const rug = instantiateTownOfficeRugItem(item, { x: 0, y: 0, z: 0 }, 0);
      return { selection: { kind: "rug", id: rug.id }, objects: [], rug, issues: [], isNew: true };
    }
    const root = item.parts.find(({ groupRoot }) => groupRoot) ?? item.parts[0]!;
    const y = this.office.catalog.get(root.definitionId)?.wallMountHeight ?? 0;
    const objects = instantiateTownOfficeObjectItem(item, { x: 0, y, z: 0 }, 0);
    const id = rootOf({ objects }, objects[0]!.id);
    return { selection: { kind: "object", id }, objects, issues: [], isNew: true };
  }

  /** Takes the selected piece at this place. */
  grab(floor: Point): void {
    const { selection } = this.#state;
    const piece = selection && this.pieceOf(selection);
    if (!piece) return;
    // A handle that was let go unseen holds nothing any more.
    this.#pulled = undefined;
    this.#grip = { x: piece.position.x - floor.x, z: piece.position.z - floor.z };
    const isRug = "styleId" in piece;
    const objects = isRug ? [] : groupOf(this.layout, piece.id);
    this.#set({
      carried: { selection, objects, ...(isRug ? { rug: piece } : {}), issues: [], isNew: false },
      refusal: null,
    });
  }

  pieceOf({ kind, id }: TownSelection): TownLayoutObject | TownLayoutRug | undefined {
    return (kind === "rug" ? this.layout.rugs : this.layout.objects).find((one) => one.id === id);
  }

  #carry(carried: CarriedPiece, wished: Point, { turn = 0, isMeeting = true } = {}): void {
    const { context } = this.#around();
    const { layout } = this;
    const { id } = carried.selection;
    if (carried.rug) {
      const half = layout.gridSize / 2;
      const at = (value: number) => Math.round(value / half) * half;
      const { position, rotationY } = carried.rug;
      const rug = {
        ...carried.rug,
        position: { x: at(wished.x), y: position.y, z: at(wished.z) },
        rotationY: rotationY + turn,
      };
      return this.#set({ carried: { ...carried, rug, issues: validateTownRug(rug, context) }, refusal: null });
    }
    const around = this.#with(carried.objects);
    const at = settledPosition(around, id, wished, context, turn);
    const root = around.objects.find((one) => one.id === id)!;
    const position = isMeeting ? meetingPlace(around, { ...root, ...at }, this.office.catalog) : at.position;
    // What was said of another place doesn't hold for this one.
    this.#set({ carried: { ...carried, ...tryMove(around, id, { ...at, position }, context) }, refusal: null });
  }
  /** The layout with these pieces in place of their older selves. */
  #with(pieces: readonly TownLayoutObject[]): TownLayout {
    const ids = new Set(pieces.map(({ id }) => id));
    const others = this.layout.objects.filter(({ id }) => !ids.has(id));
    return { ...this.layout, objects: [...others, ...pieces] };
  }

  /** Lets go. What can't stand there goes back, or stays in the hand when it is new. */
  drop({ isAnother = false }: { isAnother?: boolean } = {}): void {
    const { carried, placing, selection } = this.#state;
    const before = carried && !carried.isNew && this.pieceOf(carried.selection);
    const now = carried?.rug ?? carried?.objects.find(({ id }) => id === carried.selection.id);
    // A hand that only trembled leaves nothing to save or to undo.
    if (before && now && looksAlike(before, now)) return this.cancel();
    if (this.#pulled) {
      const { command } = this.#pulled;
      this.#pulled = undefined;
      this.#set({ carried: null });
      if (command) this.#apply(command);
      return;
    }
    if (!carried) return;
    const [issue] = carried.issues;
    if (issue) return this.#set({ refusal: { issue }, ...(carried.isNew ? {} : { carried: null }) });
    const isDone = this.#apply(this.#dropped(carried));
    if (carried.isNew) {
      const isNext = isDone && isAnother;
      this.#set({
        carried: null,
        placing: isNext ? placing : null,
        selection: isDone && !isNext ? carried.selection : null,
      });
    } else this.#set({ carried: null, selection });
  }
  #dropped({ rug, objects, selection: { id }, isNew }: CarriedPiece): TownLayoutCommand {
    if (rug) {
      const { position, rotationY } = rug;
      return isNew ? { type: "add-rug", rug } : { type: "move-rug", rugId: id, position, rotationY };
    }
    if (isNew) return { type: "add-objects", objects: [...objects] };
    const { position, rotationY } = objects.find((one) => one.id === id)!;
    return { type: "move-object", objectId: id, position, rotationY };
  }

  /** Whatever is in the hand goes back to where it was. */
  cancel(): void {
    this.#pulled = undefined;
    this.#set({ carried: null, placing: null });
  }

  /** Takes a handle. Its knob stands over the floor, so a pointer on it points at a place behind the end itself. */
  pull({ handle, end }: TownKnob, floor: FloorPoint = end): void {
    if (!this.#state.selection) return;
    this.#grip = { x: end.x - floor.x, z: end.z - floor.z };
    this.#pulled = { handle, command: undefined };
  }
  #pullTo(floor: FloorPoint): void {
    const { selection } = this.#state;
    const piece = selection && this.pieceOf(selection);
    const changed = piece && this.#pulledPiece(piece, this.#pulled!.handle, floor);
    if (!changed) return;
    const { carried, command } = changed;
    // Pulled too far: it stays as it was last good.
    if (carried.issues.length) return;
    this.#pulled!.command = command;
    this.#set({ carried });
  }
  #pulledPiece(
    piece: TownLayoutObject | TownLayoutRug,
    handle: TownHandle,
    floor: FloorPoint,
  ): { carried: CarriedPiece; command: TownLayoutCommand } | undefined {
    const { catalog } = this.office;
    const { context } = this.#around();
    if ("styleId" in piece) {
      if (handle.kind !== "rug") return undefined;
      const rug = pulledRug(piece, handle.cornerX, handle.cornerZ, floor, this.layout.gridSize);
      const { id: rugId, width, depth, position } = rug;
      const carried = { selection: { kind: "rug" as const, id: rugId }, objects: [], rug, isNew: false };
      return {
        carried: { ...carried, issues: validateTownRug(rug, context) },
        command: { type: "resize-rug", rugId, width, depth, position },
      };
    }
    if (handle.kind === "rug") return undefined;
    if (handle.kind === "scale") {
      const scale = pulledScale(piece, handle.cornerX, handle.cornerZ, floor, catalog);
      return {
        carried: this.#resized({ ...piece, scale: { x: scale, y: scale, z: scale } }),
        command: { type: "scale-object", objectId: piece.id, scale },
      };
    }
    const wall = pulledWall(this.layout, piece, handle.side, floor, catalog);
    return wall && this.#withWall(piece, wall);
  }
  #withWall(piece: TownLayoutObject, wall: WallChange): { carried: CarriedPiece; command: TownLayoutCommand } {
    const { baseLength } = this.office.catalog.get(piece.definitionId)!.wallSegment!;
    const scale = { x: wall.length / baseLength, y: 1, z: 1 };
    return {
      carried: this.#resized({ ...piece, position: wall.position, scale }),
      command: { type: "resize-object", objectId: piece.id, ...wall },
    };
  }
  #resized(piece: TownLayoutObject): CarriedPiece {
    const objects = groupOf(this.layout, piece.id).map((one) => (one.id === piece.id ? piece : one));
    const issues = validateTownPlacement(this.layout, objects, this.#around().context);
    return { selection: { kind: "object", id: piece.id }, objects, issues, isNew: false };
  }

  /** By steps of the grid, for whoever has no pointer. */
  nudge(stepsX: number, stepsZ: number): void {
    const { selection, carried } = this.#state;
    const piece = selection && !carried && this.pieceOf(selection);
    if (!piece) return;
    const { x, y, z } = piece.position;
    const step = this.layout.gridSize / 2;
    this.grab({ x, y, z });
    // A wall that meets another one would be drawn back to it from each single step.
    this.#carry(this.#state.carried!, { x: x + stepsX * step, y: 0, z: z + stepsZ * step }, { isMeeting: false });
    this.drop();
  }

  /** A wall by one step longer or shorter. */
  lengthen(direction: -1 | 1): void {
    const { selection } = this.#state;
    const piece = selection && this.pieceOf(selection);
    if (!piece || "styleId" in piece) return;
    const wall = lengthenedWall(this.layout, piece, direction * this.layout.gridSize, this.office.catalog);
    if (!wall) return;
    const { carried, command } = this.#withWall(piece, wall);
    const [issue] = carried.issues;
    if (issue) this.#set({ refusal: { issue } });
    else this.#apply(command);
  }

  /** Around its middle. */
  resizeRug(size: { width: number; depth: number }): void {
    const { selection } = this.#state;
    const rug = selection && this.pieceOf(selection);
    if (!rug || !("styleId" in rug)) return;
    const { least, most } = TOWN_RUG_SIDE;
    const [width, depth] = [size.width, size.depth].map((side) => Math.min(most, Math.max(least, side))) as [
      number,
      number,
    ];
    const [issue] = validateTownRug({ ...rug, width, depth }, this.#around().context);
    if (issue) this.#set({ refusal: { issue } });
    else this.#apply({ type: "resize-rug", rugId: rug.id, width, depth });
  }

  /** New, at the free place that is nearest to the room's middle. */
  placeSomewhere(itemId: string): void {
    this.startPlacing(itemId);
    if (!this.#state.placing) return;
    const { maxX, maxZ } = this.layout.bounds;
    const step = this.layout.gridSize * 2;
    this.carryTo({ x: 0, y: 0, z: 0 });
    const [piece] = this.#state.carried?.objects ?? [];
    // A tree or a house between the desks is nobody's first wish.
    const isOutdoor = piece && this.office.catalog.get(piece.definitionId)?.placementScope === "any";
    // On the lawn beside the way to the door.
    const [middleX, middleZ, lastZ] = isOutdoor ? [maxX / 3, maxZ + 2.5, maxZ + 6] : [0, 0, maxZ];
    const farness = ({ x, z }: Point) =>
      Math.hypot(x - middleX, z - middleZ) + (isOutdoor && Math.abs(x) < maxX + 1 && Math.abs(z) < maxZ + 1 ? 1000 : 0);
    const places: Point[] = [];
    for (let x = -maxX - 12; x <= maxX; x += step)
      for (let z = -maxZ; z <= lastZ; z += step) places.push({ x, y: 0, z });
    for (const place of places.toSorted((left, right) => farness(left) - farness(right))) {
      this.carryTo(place);
      if (this.#state.carried?.issues.length !== 0) continue;
      this.drop();
      return this.#set({ isKeyed: true });
    }
    const [issue] = this.#state.carried?.issues ?? [];
    this.cancel();
    if (issue) this.#set({ refusal: { issue } });
  }

  /** Says why something that was asked for elsewhere can't be. */
  refuse(refusal: TownRefusal | null): void {
    this.#set({ refusal });
  }

  /** The ways through this layout were looked at. */
  tellFault(layout: TownLayout, fault: TownPlacementIssue | null): void {
    if (layout === this.layout && fault !== this.#state.fault) this.#set({ fault });
  }

  /** By quarters, to the next side that fits: −1 to the left, 1 to the right. Not while one pulls at a handle. */
  turn(direction: -1 | 1): void {
    const { carried, selection } = this.#state;
    if (this.#pulled) return;
    const by = -direction * QUARTER;
    if (carried) {
      const at = carried.rug?.position ?? carried.objects.find(({ id }) => id === carried.selection.id)!.position;
      return this.#carry(carried, at, { turn: by });
    }
    const piece = selection && this.pieceOf(selection);
    if (!piece) return;
    if (!this.canTurn(piece)) return;
    const { position, id } = piece;
    const { context } = this.#around();
    const sides = [1, 2, 3].map((quarters) => {
      const rotationY = piece.rotationY + quarters * by;
      const isRug = "styleId" in piece;
      const [issue] = isRug
        ? validateTownRug({ ...piece, rotationY }, context)
        : tryMove(this.layout, id, { position, rotationY }, context).issues;
      const command: TownLayoutCommand = isRug
        ? { type: "move-rug", rugId: id, position, rotationY }
        : { type: "move-object", objectId: id, position, rotationY };
      return { issue, command };
    });
    const next = sides.find(({ issue }) => !issue);
    if (next) this.#apply(next.command);
    else this.#set({ refusal: { issue: sides[0]!.issue! } });
  }
  /** What hangs on a wall of the office stays flat on it. A door may also stand in a wall that was put up. */
  canTurn(piece: TownLayoutObject | TownLayoutRug): boolean {
    if ("styleId" in piece) return true;
    const definition = this.office.catalog.get(piece.definitionId);
    if (definition?.wallMounted !== true) return definition?.rotatable !== false;
    return !wallOf(piece, definition, definition.physicalFootprint.width, this.#around().context.walls);
  }

  remove(): void {
    const { selection, placing } = this.#state;
    if (placing) return this.cancel();
    if (!selection) return;
    if (selection.kind === "rug") {
      this.#apply({ type: "delete-rug", rugId: selection.id });
      return;
    }
    const desks = townWorkstations({ objects: groupOf(this.layout, selection.id) }, this.office.catalog);
    const all = townWorkstations(this.layout, this.office.catalog);
    if (desks.length && all.length - desks.length < this.office.agentCount)
      return this.#set({ refusal: { code: "desk-needed" } });
    this.#apply({ type: "delete-object", objectId: selection.id });
  }

  scaleTo(wished: number): void {
    const { selection } = this.#state;
    const piece = selection && this.pieceOf(selection);
    if (!piece || "styleId" in piece) return;
    const { min = wished, max = wished } = this.office.catalog.get(piece.definitionId)?.uniformScale ?? {};
    const scale = Math.min(max, Math.max(min, Math.round(wished * 10_000) / 10_000));
    const [issue] = this.#resized({ ...piece, scale: { x: scale, y: scale, z: scale } }).issues;
    if (issue) this.#set({ refusal: { issue } });
    else this.#apply({ type: "scale-object", objectId: piece.id, scale });
  }

  setWallDisplay(mode: OfficeWallDisplayMode): void {
    const { selection } = this.#state;
    if (selection?.kind === "object") this.#apply({ type: "set-wall-display-mode", objectId: selection.id, mode });
  }

  clear(): void {
    this.#apply({ type: "clear-editable" });
  }
  rename(name: string): void {
    this.#setDraft(renamedDraft(this.#state.draft, name));
  }
  undo(): void {
    this.#setDraft(undoTownLayoutDraft(this.#state.draft));
  }
  redo(): void {
    this.#setDraft(redoTownLayoutDraft(this.#state.draft));
  }

  /** A smaller office than the pieces in it need is refused. */
  resizeOffice(size: { width: number; depth: number }): void {
    const { limits, stationCount, catalog } = this.office;
    const { objects, rugs, bounds } = resizedOffice(this.layout, size, { limits, stationCount, catalog });
    const context = officePlacementContext(townRoomOf({ bounds }, stationCount), catalog);
    const faults = (own: Pick<TownLayout, "objects" | "rugs">, around: TownPlacementContext) => [
      ...validateTownPlacement(
        own,
        own.objects.filter(({ systemManaged }) => systemManaged !== true),
        around,
      ),
      ...own.rugs.flatMap((rug) => validateTownRug(rug, around)),
    ];
    const displaced = townPlacementIssuesAddedSinceBaseline(
      faults(this.layout, this.#around().context),
      faults({ objects, rugs }, context),
    ).flatMap(({ objectId, rugId }): TownSelection[] =>
      rugId ? [{ kind: "rug", id: rugId }] : objectId ? [{ kind: "object", id: objectId }] : [],
    );
    if (displaced.length) this.#set({ refusal: { displaced } });
    else this.#apply({ type: "replace-content", content: { objects, rugs, bounds } });
  }

  #apply(command: TownLayoutCommand): boolean {
    const result = applyTownLayoutCommand(this.#state.draft, command, this.office.catalog);
    if (result.ok) this.#setDraft(result.draft);
    else this.#set({ refusal: { code: result.code } });
    return result.ok;
  }
  #setDraft(draft: TownLayoutDraft): void {
    const { selection, carried } = this.#state;
    const { objects, rugs } = draft.layout;
    const isThere = selection && (selection.kind === "rug" ? rugs : objects).some(({ id }) => id === selection.id);
    this.#pulled = undefined;
    // What was in the hand belonged to the office as it was before.
    const held = carried?.isNew ? carried : null;
    this.#set({ draft, selection: isThere ? selection : null, carried: held, refusal: null, fault: null });
  }
  #set(change: Partial<LayoutEditorState>): void {
    this.#state = { ...this.#state, ...change };
    this.#lastSelected = change.selection?.id ?? this.#lastSelected;
    this.#listeners.tell();
  }
}
