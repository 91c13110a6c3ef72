import type { TownSpatialProjection } from "../application/projection.ts";
import { OFFICE_FLOOR_Y } from "../domain/dimensions.ts";
import { turnedHalfExtents, type FloorPoint, type Point } from "../domain/geometry.ts";
import { officeExteriorSideGardens, type OfficeSideGarden } from "../domain/parcels.ts";
import { officeExteriorLayout } from "../domain/room-layout.ts";
import type { OfficeSpatialObject } from "../domain/spatial-object.ts";
import { GARDEN_DEFAULT_STATIC_PLACEMENT_IDS } from "../modules/outdoor-modules.ts";
import { townNavigationObstacleProxies } from "../navigation/obstacles.ts";
import type { FindWay } from "../walking/walkers.ts";
import {
  compressedOfficeGardenShibaRoute,
  nearestShibaGridCell,
  officeGardenShibaGrid,
  officeGardenShibaGridPath,
  officeGardenShibaObstacles,
  reachableShibaGridCells,
  shibaRuntime,
  updateOfficeGardenShibaRuntime,
  type ShibaObstacle,
  type ShibaRuntime,
} from "./garden-dog.ts";
import { officeResidentCatFrame, officeResidentCatSpots, type CatWays } from "./office-cat.ts";

export interface AnimalFrame extends Point {
  id: "dog" | "cat" | "stray";
  turn: number;
  clip: string;
  /** How fast its clip plays. */
  rate: number;
  /** Smaller than it is while it comes or goes. */
  size?: number;
}

const LAWN_Y = -0.05;
const FENCE = 0.45;
const MARGIN = 0.34;
/** How near somebody may come before the dog waits for them. */
const NEAR = 0.95;
const { cos, hypot, sin } = Math;

/** What stands in the garden now, wherever somebody has moved it. */
function furnished(garden: OfficeSideGarden, objects: readonly OfficeSpatialObject[]): OfficeSideGarden {
  const { toolShed, wheelbarrow, vegetation, ...rest } = garden;
  const placeOf = (id: string) => objects.find((object) => object.id === id)?.position;
  const [shed, barrow] = [placeOf("garden-tool-shed"), placeOf("garden-wheelbarrow")];
  return {
    ...rest,
    ...(toolShed && shed ? { toolShed: { ...toolShed, position: shed } } : {}),
    ...(wheelbarrow && barrow ? { wheelbarrow: { position: barrow } } : {}),
    vegetation: vegetation.flatMap((plant) => {
      const isFixed = GARDEN_DEFAULT_STATIC_PLACEMENT_IDS.includes(plant.id);
      const position = isFixed ? plant.position : placeOf(plant.id);
      return position ? [{ ...plant, position }] : [];
    }),
  };
}

export interface GardenDogRound {
  spots: readonly FloorPoint[];
  restsAt: ReadonlySet<number>;
}
/** The dog's round through the gardens: where it rests, and where its way turns in between. */
export function gardenDogRound({ room, spatialObjects }: TownSpatialProjection): GardenDogRound {
  const gardens = officeExteriorSideGardens(officeExteriorLayout(room), room.meetingCenterZ).map((garden) =>
    furnished(garden, spatialObjects),
  );
  const [rear, front] = gardens as [OfficeSideGarden, OfficeSideGarden];
  const [width, depth] = front.size;
  const area = {
    minX: front.position[0] - width / 2 + FENCE,
    maxX: front.position[0] + width / 2 - FENCE,
    minZ: rear.position[2] - rear.size[1] / 2 + FENCE,
    maxZ: front.position[2] + depth / 2 - FENCE,
  };
  const own = new Set([
    "garden-tool-shed",
    "garden-wheelbarrow",
    ...gardens.flatMap(({ vegetation }) => vegetation.map(({ id }) => id)),
  ]);
  // Whatever else somebody has put there.
  const others = spatialObjects.flatMap((object): ShibaObstacle[] => {
    const { id, kind, position: at } = object;
    const isNear = at[0] > area.minX - 4 && at[0] < area.maxX + 4 && at[2] > area.minZ - 4 && at[2] < area.maxZ + 4;
    if (!isNear || own.has(id) || kind === "garden-stepping-stone") return [];
    return townNavigationObstacleProxies(object).map(({ centerX, centerZ, width: wide, depth: deep, rotationY }) => {
      const { halfWidth, halfDepth } = turnedHalfExtents(wide, deep, rotationY);
      return {
        minX: centerX - halfWidth - MARGIN,
        maxX: centerX + halfWidth + MARGIN,
        minZ: centerZ - halfDepth - MARGIN,
        maxZ: centerZ + halfDepth + MARGIN,
      };
    });
  });
  // It could push through a bush, but nobody would believe it.
  const thick = gardens.flatMap(({ vegetation }) =>
    vegetation
      .filter(({ asset }) => /bush|rock/.test(asset))
      .map(({ position, scale }): ShibaObstacle => ({ x: position[0], z: position[2], radius: 0.3 + 0.4 * scale })),
  );
  const grid = officeGardenShibaGrid(area, [...gardens.flatMap(officeGardenShibaObstacles), ...thick, ...others]);
  const wanted: FloorPoint[] = [
    { x: front.position[0] - width * 0.25, z: front.position[2] },
    { x: front.position[0] + width * 0.12, z: front.position[2] + depth * 0.2 },
    { x: rear.position[0] + width * 0.32, z: rear.position[2] + rear.size[1] * 0.12 },
    { x: rear.position[0] - width * 0.08, z: rear.position[2] - rear.size[1] * 0.24 },
    { x: rear.position[0] - width * 0.36, z: rear.position[2] + rear.size[1] * 0.2 },
  ];
  const start = nearestShibaGridCell(grid, grid.free, wanted[0]!);
  if (start === undefined) return { spots: [], restsAt: new Set() };
  const reachable = reachableShibaGridCells(grid, start);
  const cells = [...new Set(wanted.map((point) => nearestShibaGridCell(grid, reachable, point)!))];
  const spots: FloorPoint[] = [];
  const restsAt = new Set<number>();
  for (const [index, cell] of cells.entries()) {
    restsAt.add(spots.length);
    const path = officeGardenShibaGridPath(grid, cell, cells[(index + 1) % cells.length]!);
    const route = compressedOfficeGardenShibaRoute(grid, path);
    // Where it ends, the next begins.
    spots.push(...(route.length > 1 ? route.slice(0, -1) : route));
  }
  return { spots, restsAt };
}

const FAR = 6;
/** In a garden where something was moved the dog goes to its nearest place; in another one it begins anew. */
function begun({ spots, restsAt }: GardenDogRound, { position, yaw }: ShibaRuntime): ShibaRuntime {
  const fresh = shibaRuntime(restsAt);
  if (!position || !spots.length) return fresh;
  const far = spots.map(({ x, z }) => hypot(x - position.x, z - position.z));
  const nearest = far.indexOf(Math.min(...far));
  if (far[nearest]! > FAR) return fresh;
  return { ...fresh, position, yaw, spotIndex: nearest, targetIndex: nearest, mode: "walking", nextSwitchAt: 0 };
}

/** The dog in the garden, and the cat that lives in the office. */
export class AnimalLife {
  #dogRound: GardenDogRound = { spots: [], restsAt: new Set() };
  #dog = shibaRuntime();
  #catSpots: readonly FloorPoint[] = [];
  #catWays: CatWays = [];
  #findWay: FindWay | undefined;
  readonly #random: () => number;

  constructor(random: () => number = Math.random) {
    this.#random = random;
  }

  setWorld(world: TownSpatialProjection): void {
    const round = gardenDogRound(world);
    if (JSON.stringify(round.spots) !== JSON.stringify(this.#dogRound.spots)) this.#dog = begun(round, this.#dog);
    this.#dogRound = round;
    this.#catSpots = officeResidentCatSpots(world.room);
    this.setWays(this.#findWay);
  }

  /** The cat goes around furniture as people do. Until somebody knows the ways, it sleeps. */
  setWays(findWay: FindWay | undefined): void {
    this.#findWay = findWay;
    const floor = ({ x, z }: FloorPoint) => ({ x, y: OFFICE_FLOOR_Y, z });
    // What the ways know of a place is where one can stand.
    const all = this.#catSpots.map((spot) => findWay?.(floor(spot), floor(spot))?.[0] ?? floor(spot));
    // It stays out of where no way leads.
    const spots = all.filter((spot) => !findWay || findWay(all[0]!, spot));
    this.#catWays = findWay
      ? spots.map((from, index) => {
          const to = spots[(index + 1) % spots.length]!;
          return [from, ...(findWay(from, to) ?? [])];
        })
      : spots.slice(0, 1).map((spot) => [spot]);
  }

  update(seconds: number, people: Iterable<FloorPoint>, isReduced: boolean): AnimalFrame[] {
    const frames: AnimalFrame[] = [];
    const { spots } = this.#dogRound;
    if (spots.length) {
      const { position, yaw } = this.#dog;
      // It lets people pass: nobody walks through a dog.
      const ahead = position && { x: position.x + sin(yaw) * 0.5, z: position.z + cos(yaw) * 0.5 };
      let isWaiting = isReduced;
      if (ahead) for (const { x, z } of people) isWaiting ||= hypot(x - ahead.x, z - ahead.z) < NEAR;
      if (isWaiting && position) this.#dog.lastUpdatedAt = seconds;
      const dog =
        isWaiting && position
          ? { position, yaw, clipName: "Idle" }
          : updateOfficeGardenShibaRuntime(this.#dog, spots, seconds, this.#random);
      const { x, z } = dog.position;
      frames.push({ id: "dog", x, y: LAWN_Y, z, turn: dog.yaw, clip: dog.clipName, rate: 1 });
    }
    if (this.#catWays.length) {
      const { position, yaw, clipName, playbackRate } = officeResidentCatFrame(this.#catWays, isReduced ? 0 : seconds);
      frames.push({
        id: "cat",
        x: position.x,
        y: OFFICE_FLOOR_Y,
        z: position.z,
        turn: yaw,
        clip: clipName,
        rate: playbackRate,
      });
    }
    return frames;
  }
}
