import type { TownSpatialProjection } from "../../../application/projection.ts";
import type { Point } from "../../../domain/geometry.ts";
import type { OfficeZoneLight } from "../../../domain/room-layout.ts";
import { townGreyboxZoneLightPlacements } from "../../../domain/surfaces.ts";
import { officeEnvelopeWallSegments } from "../../../domain/walls.ts";
import { OFFICE_FURNITURE_MODEL_SPECS } from "../../../modules/registry.ts";
import type { ScreenPlace } from "../screens/screens.ts";
import { deskDevices, drawnSolids } from "./drawn.ts";
import { groundMesh } from "./ground.ts";
import { SolidBuilder, type Solid, type SolidMesh } from "./solids.ts";

export interface ModelPlacement {
  x: number;
  y: number;
  z: number;
  rotationY: number;
  scale: readonly [number, number, number];
}
/** Everything that stands still, in three kinds: the ground, what is built of boxes, and models with their places. */
export interface WorldPlan {
  ground: SolidMesh;
  drawn: SolidMesh;
  /** Screens and lamps. */
  lit: SolidMesh;
  lights: readonly OfficeZoneLight[];
  /** Lamps that light the ground below them. */
  lamps: readonly (readonly [x: number, z: number, radius: number])[];
  models: ReadonlyMap<string, readonly ModelPlacement[]>;
  /** Desks with screens. */
  screens: readonly ScreenPlace[];
}

export function planWorld({ room, spatialObjects, rugs }: TownSpatialProjection): WorldPlan {
  const drawn = new SolidBuilder();
  const lit = new SolidBuilder();
  const lamps: [number, number, number][] = [];
  const add = (solids: readonly Solid[], place: Point, rotationY: number) => {
    drawn.add(
      solids.filter(({ isLit }) => !isLit),
      place,
      rotationY,
    );
    lit.add(
      solids.filter(({ isLit }) => isLit),
      place,
      rotationY,
    );
  };
  for (const { position, size } of officeEnvelopeWallSegments(room, spatialObjects))
    drawn.add([{ at: [0, 0, 0], size, colour: "#E6E3DA" }], { x: position[0], y: position[1], z: position[2] });
  const models = new Map<string, ModelPlacement[]>();
  const screens: ScreenPlace[] = [];
  for (const object of spatialObjects) {
    const { kind, model, position, rotationY, scale } = object;
    const [x, y, z] = position;
    if (kind === "street-light") lamps.push([x, z, 3.2]);
    if (kind === "lounge-lamp") lamps.push([x, z, 1.9]);
    const spec = model === undefined ? undefined : OFFICE_FURNITURE_MODEL_SPECS[model];
    if (spec) {
      const placements = models.get(spec.url) ?? [];
      models.set(spec.url, placements);
      placements.push({ x, y, z, rotationY, scale });
      if (model?.endsWith("-desk")) {
        add(deskDevices, { x, y, z }, rotationY);
        screens.push({ workstation: object.workstationSlot?.index ?? -1, x, y, z, rotationY });
      }
    } else if (kind !== "office-envelope-wall" && kind !== "restroom-crosswalk") {
      add(drawnSolids(object), { x, y, z }, rotationY);
    }
  }
  return {
    ground: groundMesh(room, rugs),
    drawn: drawn.mesh,
    lit: lit.mesh,
    lights: townGreyboxZoneLightPlacements(room, spatialObjects),
    lamps,
    models,
    screens,
  };
}
