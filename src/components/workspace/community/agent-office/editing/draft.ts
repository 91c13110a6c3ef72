import { TOWN_LAYOUT_LIMITS } from "../domain/dimensions.ts";
import { turnedOffset, type Point } from "../domain/geometry.ts";
import {
  townLayoutObjectIsEditable,
  townLayoutObjectIsSystemManaged,
  type TownLayout,
  type TownLayoutBounds,
  type TownLayoutObject,
  type TownLayoutRug,
} from "../domain/layout-record.ts";
import type { OfficeWallDisplayMode } from "../domain/spatial-object.ts";
import { townLayoutFurnitureCount } from "../application/layout-wire.ts";
import type { TownFurnitureCatalog } from "../modules/furniture.ts";

/** What the user edits, and what one step of "undo" brings back. */
export interface TownLayoutContent {
  objects: TownLayoutObject[];
  rugs: TownLayoutRug[];
  bounds?: TownLayoutBounds;
}
/** A layout that is being worked on. Nothing here is ever changed in place. */
export interface TownLayoutDraft {
  layout: TownLayout;
  /** As it was when the work began. */
  baseLayout: TownLayout;
  undoStack: readonly TownLayoutContent[];
  redoStack: readonly TownLayoutContent[];
  dirty: boolean;
}
export type TownLayoutCommand =
  | { type: "add-objects"; objects: TownLayoutObject[] }
  | { type: "move-object"; objectId: string; position: Point; rotationY?: number }
  | { type: "resize-object"; objectId: string; position: Point; length: number }
  | { type: "scale-object"; objectId: string; scale: number }
  | { type: "set-wall-display-mode"; objectId: string; mode: OfficeWallDisplayMode }
  | { type: "delete-object"; objectId: string }
  | { type: "add-rug"; rug: TownLayoutRug }
  | { type: "move-rug"; rugId: string; position: Point; rotationY?: number }
  | { type: "resize-rug"; rugId: string; width: number; depth: number; position?: Point }
  | { type: "delete-rug"; rugId: string }
  | { type: "clear-editable" }
  | { type: "replace-content"; content: TownLayoutContent };
export type TownEditFailure = "furniture-limit" | "light-limit" | "rug-limit" | "not-editable" | "invalid";
export type TownEditResult = { ok: true; draft: TownLayoutDraft } | { ok: false; code: TownEditFailure };

/** Shared, not copied: nobody ever changes an object in place. */
const contentOf = ({ objects, rugs, bounds }: TownLayoutContent): TownLayoutContent => ({
  objects,
  rugs,
  ...(bounds && { bounds }),
});
const withContent = (layout: TownLayout, content: TownLayoutContent): TownLayout => ({
  ...layout,
  ...contentOf(content),
});
/** Equal for layouts that look the same and are called the same. */
export const townLayoutKey = ({ name, objects, rugs, bounds }: TownLayout): string =>
  JSON.stringify([name, objects, rugs, bounds]);
const isDirty = (layout: TownLayout, base: TownLayout) => townLayoutKey(layout) !== townLayoutKey(base);

export const createTownLayoutDraft = (layout: TownLayout): TownLayoutDraft => ({
  layout,
  baseLayout: layout,
  undoStack: [],
  redoStack: [],
  dirty: false,
});

const newest = (all: readonly TownLayoutContent[]) => all.slice(-TOWN_LAYOUT_LIMITS.historyEntries);

function accepted(draft: TownLayoutDraft, content: TownLayoutContent): TownLayoutDraft {
  const layout = withContent(draft.layout, content);
  if (townLayoutKey(layout) === townLayoutKey(draft.layout)) return draft;
  return {
    ...draft,
    layout,
    undoStack: newest([...draft.undoStack, contentOf(draft.layout)]),
    redoStack: [],
    dirty: isDirty(layout, draft.baseLayout),
  };
}

export function undoTownLayoutDraft(draft: TownLayoutDraft): TownLayoutDraft {
  const last = draft.undoStack.at(-1);
  if (!last) return draft;
  const layout = withContent(draft.layout, last);
  return {
    ...draft,
    layout,
    undoStack: draft.undoStack.slice(0, -1),
    redoStack: [contentOf(draft.layout), ...draft.redoStack].slice(0, TOWN_LAYOUT_LIMITS.historyEntries),
    dirty: isDirty(layout, draft.baseLayout),
  };
}

export function redoTownLayoutDraft(draft: TownLayoutDraft): TownLayoutDraft {
  const [next, ...redoStack] = draft.redoStack;
  if (!next) return draft;
  const layout = withContent(draft.layout, next);
  return {
    ...draft,
    layout,
    undoStack: newest([...draft.undoStack, contentOf(draft.layout)]),
    redoStack,
    dirty: isDirty(layout, draft.baseLayout),
  };
}

/** A name isn't part of the history: "undo" never renames. */
export function renamedDraft(draft: TownLayoutDraft, name: string): TownLayoutDraft {
  const layout = { ...draft.layout, name };
  return { ...draft, layout, dirty: isDirty(layout, draft.baseLayout) };
}

/** Everything that belongs to a piece: a table goes with its chairs. */
export function groupOf({ objects }: Pick<TownLayout, "objects">, objectId: string): TownLayoutObject[] {
  const object = objects.find(({ id }) => id === objectId);
  if (!object) return [];
  return object.groupId === undefined ? [object] : objects.filter(({ groupId }) => groupId === object.groupId);
}

/** The piece's whole group at another place, turned around the piece. */
export function movedGroup(
  layout: Pick<TownLayout, "objects">,
  objectId: string,
  position: Point,
  rotationY?: number,
): TownLayoutObject[] {
  const object = layout.objects.find(({ id }) => id === objectId);
  if (!object) return [];
  const turn = (rotationY ?? object.rotationY) - object.rotationY;
  return groupOf(layout, objectId).map((member) => {
    if (member === object) return { ...member, position: { ...position }, rotationY: member.rotationY + turn };
    const { x, z } = turnedOffset(member.position.x - object.position.x, member.position.z - object.position.z, turn);
    return {
      ...member,
      position: { x: position.x + x, y: member.position.y + position.y - object.position.y, z: position.z + z },
      rotationY: member.rotationY + turn,
    };
  });
}

const replaced = (objects: readonly TownLayoutObject[], changed: readonly TownLayoutObject[]): TownLayoutObject[] => {
  const byId = new Map(changed.map((object) => [object.id, object]));
  return objects.map((object) => byId.get(object.id) ?? object);
};

export const townLayoutLightCount = (objects: readonly TownLayoutObject[], catalog: TownFurnitureCatalog): number =>
  objects.filter(
    (object) => !townLayoutObjectIsSystemManaged(object) && catalog.get(object.definitionId)?.lightFixture === true,
  ).length;

/** Only what becomes too much by this is refused: who has more than allowed can still take things away. */
function budgetFault(
  before: TownLayout,
  { objects, rugs }: TownLayoutContent,
  catalog: TownFurnitureCatalog,
): TownEditFailure | undefined {
  const { furnitureInstances, lightFixtures, rugs: mostRugs } = TOWN_LAYOUT_LIMITS;
  const isTooMuch = (now: number, was: number, most: number) => now > most && now > was;
  if (isTooMuch(townLayoutFurnitureCount(objects), townLayoutFurnitureCount(before.objects), furnitureInstances))
    return "furniture-limit";
  if (isTooMuch(townLayoutLightCount(objects, catalog), townLayoutLightCount(before.objects, catalog), lightFixtures))
    return "light-limit";
  return isTooMuch(rugs.length, before.rugs.length, mostRugs) ? "rug-limit" : undefined;
}

const isPlace = ({ x, y, z }: Point) => [x, y, z].every(Number.isFinite);

export function applyTownLayoutCommand(
  draft: TownLayoutDraft,
  command: TownLayoutCommand,
  catalog: TownFurnitureCatalog,
): TownEditResult {
  const content = contentAfter(draft.layout, command, catalog);
  if (typeof content === "string") return { ok: false, code: content };
  const code = budgetFault(draft.layout, content, catalog);
  return code ? { ok: false, code } : { ok: true, draft: accepted(draft, content) };
}

function contentAfter(
  layout: TownLayout,
  command: TownLayoutCommand,
  catalog: TownFurnitureCatalog,
): TownLayoutContent | TownEditFailure {
  const { objects, rugs } = layout;
  if ("objectId" in command) {
    const object = objects.find(({ id }) => id === command.objectId);
    if (!object || !townLayoutObjectIsEditable(object)) return "not-editable";
    if ("position" in command && !isPlace(command.position)) return "invalid";
    const change = (changed: Partial<TownLayoutObject>) => ({
      objects: replaced(objects, [{ ...object, ...changed }]),
      rugs,
    });
    switch (command.type) {
      case "move-object":
        return {
          objects: replaced(objects, movedGroup(layout, command.objectId, command.position, command.rotationY)),
          rugs,
        };
      case "resize-object": {
        const wall = catalog.get(object.definitionId)?.wallSegment;
        if (!wall || wall.resizable === false || !Number.isFinite(command.length)) return "not-editable";
        const length = Math.min(wall.maxLength, Math.max(wall.minLength, command.length));
        return change({ position: command.position, scale: { x: length / wall.baseLength, y: 1, z: 1 } });
      }
      case "scale-object": {
        const range = catalog.get(object.definitionId)?.uniformScale;
        if (!range || !Number.isFinite(command.scale)) return "not-editable";
        const scale = Math.min(range.max, Math.max(range.min, command.scale));
        return change({ scale: { x: scale, y: scale, z: scale } });
      }
      case "set-wall-display-mode":
        return change({ wallDisplayMode: command.mode });
      case "delete-object": {
        const gone = new Set(groupOf(layout, command.objectId).map(({ id }) => id));
        return { objects: objects.filter(({ id }) => !gone.has(id)), rugs };
      }
    }
  }
  if ("rugId" in command) {
    const rug = rugs.find(({ id }) => id === command.rugId);
    if (!rug) return "not-editable";
    if (command.type === "delete-rug") return { objects, rugs: rugs.filter((one) => one !== rug) };
    const { type: _type, rugId: _id, ...changed } = command;
    if (command.type === "resize-rug" && !(command.width > 0 && command.depth > 0)) return "invalid";
    return { objects, rugs: rugs.map((one) => (one === rug ? { ...rug, ...changed } : one)) };
  }
  switch (command.type) {
    case "add-objects":
      return command.objects.every(({ position }) => isPlace(position))
        ? { objects: [...objects, ...command.objects], rugs }
        : "invalid";
    case "add-rug":
      return { objects, rugs: [...rugs, command.rug] };
    case "clear-editable":
      // Without a desk nobody could work.
      return {
        objects: objects.filter((one) => townLayoutObjectIsSystemManaged(one) || isAtDesk(layout, one, catalog)),
        rugs: [],
      };
    case "replace-content":
      return command.content;
  }
}

const hasTypingSeat = ({ definitionId }: TownLayoutObject, catalog: TownFurnitureCatalog) =>
  catalog.get(definitionId)?.activitySlots?.some(({ capability }) => capability === "workstation.typing") === true;
const isAtDesk = (layout: TownLayout, object: TownLayoutObject, catalog: TownFurnitureCatalog) =>
  groupOf(layout, object.id).some((member) => hasTypingSeat(member, catalog));
/** The desks at which somebody can work. */
export const townWorkstations = ({ objects }: Pick<TownLayout, "objects">, catalog: TownFurnitureCatalog) =>
  objects.filter((object) => hasTypingSeat(object, catalog));
