import type { TownSpatialProjection } from "../../../application/projection.ts";
import { turnedOffset, type Triple } from "../../../domain/geometry.ts";
import type { OfficeRoomLayout, OfficeZoneLight } from "../../../domain/room-layout.ts";
import type { OfficeSpatialObject } from "../../../domain/spatial-object.ts";
import { townGreyboxZoneLightPlacements } from "../../../domain/surfaces.ts";
import { officeEnvelopeWallSegments } from "../../../domain/walls.ts";
import { OFFICE_FURNITURE_MODEL_SPECS } from "../../../modules/registry.ts";
import type { ScreenPlace } from "../screens/places.ts";
import { openDoors } from "./doors.ts";
import { deskDevices, drawnSolids } from "./drawn.ts";
import { tableDressings } from "./dressings.ts";
import { planGarden, scenery } from "./garden.ts";
import { planGround, planLawn, planRug } from "./ground.ts";
import type { Span } from "./joined.ts";
import { roadModels } from "./roads.ts";
import { SolidBuilder, type Solid, type SolidMesh } from "./solids.ts";
import { sunPatches, type SunPatch } from "./sun-patches.ts";
import { fixtureLights } from "./zone-lights.ts";

export interface ModelPlacement {
  /** Whose piece it is. */
  id: string;
  x: number;
  y: number;
  z: number;
  rotationY: number;
  scale: readonly [number, number, number];
}
export type DrawnKind = "drawn" | "lit" | "clear";
/** The name of what somebody may take from a piece: the barbell from its rack, the snacks from their table. */
export const looseOf = (id: string): string => `${id}/loose`;
/** Furniture, in four kinds: what is built of boxes, what of it shines or is of glass, and models with their places. */
export interface PiecesPlan {
  drawn: SolidMesh;
  /** Screens and lamps. */
  lit: SolidMesh;
  /** Panes. */
  clear: SolidMesh;
  models: ReadonlyMap<string, readonly ModelPlacement[]>;
  /** Desks with screens. */
  screens: readonly (ScreenPlace & { id: string })[];
  /** Where each piece lies among the positions of `drawn`, `lit` and `clear`. What can be taken from it has a name of its own. */
  spans: ReadonlyMap<string, Record<DrawnKind, Span>>;
}
/** Everything that stands still. */
export interface WorldPlan extends PiecesPlan {
  lawn: SolidMesh;
  ground: SolidMesh;
  rugSpans: ReadonlyMap<string, Span>;
  /** Over the zones of the room, and those that somebody has put up. */
  lights: readonly OfficeZoneLight[];
  /** Width and depth of the office, around the middle of the town. */
  floor: readonly [width: number, depth: number];
  sun: readonly SunPatch[];
  streetLamps: readonly Pick<OfficeZoneLight, "id" | "position" | "color" | "glowRadius">[];
}

interface PiecesSurroundings {
  walls?: readonly Solid[];
  /** Whatever else stands there: doors cut their way into walls. */
  neighbours?: readonly OfficeSpatialObject[];
  drawn?: SolidBuilder;
}
export function planPieces(
  objects: readonly OfficeSpatialObject[],
  { walls = [], neighbours = objects, drawn = new SolidBuilder() }: PiecesSurroundings = {},
): PiecesPlan {
  const [lit, clear] = [new SolidBuilder(), new SolidBuilder()];
  drawn.add(walls, { x: 0, y: 0, z: 0 });
  const models = new Map<string, ModelPlacement[]>();
  const screens: (ScreenPlace & { id: string })[] = [];
  const spans = new Map<string, Record<DrawnKind, Span>>();
  const ends = () => [drawn.end, lit.end, clear.end] as const;
  const since = (begun: ReturnType<typeof ends>): Record<DrawnKind, Span> => ({
    drawn: [begun[0], drawn.end],
    lit: [begun[1], lit.end],
    clear: [begun[2], clear.end],
  });
  for (const object of objects) {
    const { id, kind, model, position, rotationY, scale } = object;
    const [x, y, z] = position;
    const begun = ends();
    const put = (solids: readonly Solid[]) => {
      for (const solid of solids)
        (solid.isLit ? lit : solid.isClear ? clear : drawn).add([solid], { x, y, z }, rotationY);
    };
    const add = (solids: readonly Solid[]) => {
      put(solids.filter(({ isLoose }) => !isLoose));
      const loose = solids.filter(({ isLoose }) => isLoose);
      const fixed = ends();
      put(loose);
      if (loose.length) spans.set(looseOf(id), since(fixed));
    };
    const spec = model === undefined ? undefined : OFFICE_FURNITURE_MODEL_SPECS[model];
    if (spec) {
      const placements = models.get(spec.url) ?? [];
      models.set(spec.url, placements);
      placements.push({ id, x, y, z, rotationY, scale });
      add(tableDressings[model ?? ""] ?? []);
      const isLarge = model === "gaming-workstation";
      if (model?.endsWith("-desk")) add(deskDevices(object.workstationSlot?.index ?? 0));
      if (model?.endsWith("-desk") || isLarge)
        screens.push({ id, workstation: object.workstationSlot?.index ?? -1, x, y, z, rotationY, isLarge });
    } else if (kind !== "office-envelope-wall" && kind !== "restroom-crosswalk") add(drawnSolids(object, neighbours));
    spans.set(id, since(begun));
  }
  return { drawn: drawn.mesh, lit: lit.mesh, clear: clear.mesh, models, screens, spans };
}

/** The lamps of the zones, over what stands there, and those that somebody has put up. */
export const lightsOver = (room: OfficeRoomLayout, objects: readonly OfficeSpatialObject[]): OfficeZoneLight[] => [
  ...townGreyboxZoneLightPlacements(room, objects),
  ...fixtureLights(objects),
];

/** Walls with their skirting, and the stone on which the floor ends where there is none. */
function planShell(room: OfficeRoomLayout, objects: readonly OfficeSpatialObject[]): Solid[] {
  const { roomWidth: width, roomDepth: depth } = room;
  const walls = officeEnvelopeWallSegments(room, objects).flatMap(({ position: at, size }): Solid[] => {
    const wall = { at, size, colour: "#F6F3EA" };
    const [x, y, z] = at;
    if (y - size[1] / 2 > 0.05) return [wall];
    const [wide, , deep] = size.map((length) => (length < 0.5 ? length + 0.05 : length)) as [number, number, number];
    return [wall, { at: [x, SKIRTING / 2, z], size: [wide, SKIRTING, deep], colour: "#FBF8F1" }];
  });
  const edge = (at: Triple, size: Triple): Solid => ({ at, size, colour: "#EAE7DF" });
  return [
    ...walls,
    edge([EDGE / 2, -0.02, depth / 2 + EDGE / 2], [width + EDGE, 0.07, EDGE]),
    edge([width / 2 + EDGE / 2, -0.02, 0], [EDGE, 0.07, depth]),
  ];
}
const [SKIRTING, EDGE] = [0.12, 0.14];

export function planWorld({ room, spatialObjects, rugs }: TownSpatialProjection): WorldPlan {
  const ground = new SolidBuilder();
  planGround(ground, room);
  const lawn = new SolidBuilder();
  planLawn(lawn, room);
  const drawn = new SolidBuilder();
  planGarden(ground, drawn, room);
  const rugSpans = new Map<string, Span>();
  for (const rug of rugs) {
    const from = ground.end;
    planRug(ground, rug);
    rugSpans.set(rug.id, [from, ground.end]);
  }
  const objects = [...spatialObjects, ...scenery(room), ...openDoors(room)];
  const pieces = planPieces(objects, { walls: planShell(room, spatialObjects), drawn });
  return {
    ...pieces,
    models: new Map([...pieces.models, ...roadModels(room)]),
    lawn: lawn.mesh,
    ground: ground.mesh,
    rugSpans,
    floor: [room.roomWidth, room.roomDepth],
    sun: sunPatches(room, spatialObjects),
    lights: lightsOver(room, spatialObjects),
    streetLamps: spatialObjects
      .filter(({ kind }) => kind === "street-light")
      .map(({ id, position: [x, y, z], rotationY }) => {
        const head = turnedOffset(0.74, 0, rotationY);
        return { id, position: [x + head.x, y, z + head.z] as const, color: "#FFD9A0", glowRadius: 3.2 };
      }),
  };
}
