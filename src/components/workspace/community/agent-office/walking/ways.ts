import { importNavMesh, init, NavMeshQuery } from "@recast-navigation/core";
import type { TownSpatialProjection } from "../application/projection.ts";
import type { Point } from "../domain/geometry.ts";
import { projectTownPositionOutsideNoTargetZones } from "../navigation/no-target-zones.ts";
import { townWalkableAreas, type WalkableAreas } from "../navigation/walkable.ts";
import type { FindWay } from "./walkers.ts";

/** The ways of one world, and what can be asked about them. */
export interface TownWays {
  findWay: FindWay;
  /** The nearest floor on which one can walk. */
  closest(point: Readonly<Point>): Point | undefined;
  /** As far from the first point towards the second as the floor goes, along its edge if need be. */
  aside(this: void, from: Readonly<Point>, to: Readonly<Point>): Point;
  isReachable(origins: readonly Point[], target: Point): boolean;
  resolveReachablePoint(request: { origins: readonly Point[]; candidates: readonly Point[] }): Point | undefined;
  dispose(): void;
}
export type WalkableTown = Pick<TownSpatialProjection, "room" | "spatialObjects" | "noTargetZones">;

const MESH_NEAR = 0.72;
const TARGET_NEAR = 0.24;
const WAY_END = 0.42;
const MOST_PUSHED = 0.08;
/** A large office takes two seconds. A worker that says nothing for so long is gone. */
const WORKER_PATIENCE_MS = 20_000;
const SEARCH = { halfExtents: { x: 1.2, y: 1, z: 1.2 } };
/** For somebody whose floor is gone: as far as the town goes. */
const FAR_SEARCH = { halfExtents: { x: 60, y: 1, z: 60 } };
const apart = (left: Readonly<Point>, right: Readonly<Point>) => Math.hypot(left.x - right.x, left.z - right.z);

/** Undefined when it can't be built at all. */
export async function findTownWays(town: WalkableTown, signal: AbortSignal): Promise<TownWays | undefined> {
  const areas = townWalkableAreas(town.room, town.spatialObjects);
  try {
    const [beside] = await Promise.all([builtBeside(areas, signal), init()]);
    if (signal.aborted) return undefined;
    // A page that stands still for a second is better than people who stand in their desks.
    const mesh = beside ?? (await (await import("./mesh.ts")).builtMesh(areas));
    return mesh && !signal.aborted ? waysOf(mesh, town.noTargetZones) : undefined;
  } catch {
    return undefined;
  }
}

async function builtBeside(areas: WalkableAreas, signal: AbortSignal): Promise<Uint8Array | undefined> {
  let worker: Worker | undefined;
  let patience: ReturnType<typeof setTimeout> | undefined;
  try {
    const made = new Worker(new URL("./ways.worker.ts", import.meta.url), { type: "module" });
    worker = made;
    return await new Promise((resolve) => {
      const giveUp = () => resolve(undefined);
      made.addEventListener("message", ({ data }: MessageEvent<{ mesh?: Uint8Array }>) => resolve(data.mesh));
      made.addEventListener("error", giveUp);
      made.addEventListener("messageerror", giveUp);
      signal.addEventListener("abort", giveUp);
      patience = setTimeout(giveUp, WORKER_PATIENCE_MS);
      // A worker has no origin to name.
      // oxlint-disable-next-line unicorn/require-post-message-target-origin
      made.postMessage(areas);
    });
  } catch {
    return undefined;
  } finally {
    clearTimeout(patience);
    worker?.terminate();
  }
}

export function waysOf(exported: Uint8Array, zones: WalkableTown["noTargetZones"]): TownWays {
  const { navMesh } = importNavMesh(exported);
  const query = new NavMeshQuery(navMesh);
  const onMesh = (point: Readonly<Point>, search = SEARCH) => {
    const { success, polyRef, point: found } = query.findClosestPoint({ x: point.x, y: 0, z: point.z }, search);
    return success && polyRef ? found : undefined;
  };
  const way = (from: Point, to: Point) => {
    const { success, path } = query.computePath(from, to);
    return success ? path : [];
  };
  const leadsTo = (origins: readonly Point[], target: Point) =>
    origins.some((origin) => {
      if (apart(origin, target) <= WAY_END) return true;
      const end = way(origin, target).at(-1);
      return end !== undefined && apart(end, target) <= WAY_END;
    });
  const onFloor = (points: readonly Point[]) => points.flatMap((point) => onMesh(point) ?? []);
  const isPushed = (point: Point) => apart(projectTownPositionOutsideNoTargetZones(point, zones), point) > MOST_PUSHED;
  return {
    findWay(from, to) {
      const [start, end] = [onMesh(from), onMesh(to)];
      if (!start || !end || apart(end, to) > MESH_NEAR) return undefined;
      const corners = apart(start, end) < 0.01 ? [end] : way(start, end);
      const last = corners.at(-1);
      // The search goes as far as it can, also when it can't get there.
      return last && apart(last, end) <= WAY_END ? corners.map(({ x, z }) => ({ x, y: to.y, z })) : undefined;
    },
    closest(point) {
      const found = onMesh(point) ?? onMesh(point, FAR_SEARCH);
      return found && { ...found, y: point.y };
    },
    aside(from, to) {
      const { success, nearestRef, nearestPoint } = query.findNearestPoly({ x: from.x, y: 0, z: from.z }, SEARCH);
      if (!success || !nearestRef) return { ...from };
      const moved = query.moveAlongSurface(nearestRef, nearestPoint, { x: to.x, y: 0, z: to.z });
      return moved.success ? { x: moved.resultPosition.x, y: from.y, z: moved.resultPosition.z } : { ...from };
    },
    isReachable(origins, target) {
      const near = onMesh(target);
      return near !== undefined && apart(near, target) <= MESH_NEAR && leadsTo(onFloor(origins), near);
    },
    resolveReachablePoint({ origins, candidates }) {
      const starts = onFloor(origins);
      for (const candidate of candidates) {
        if (isPushed(candidate)) continue;
        const near = onMesh(candidate);
        if (near && apart(near, candidate) <= TARGET_NEAR && !isPushed(near) && leadsTo(starts, near))
          return { ...near, y: candidate.y };
      }
      return undefined;
    },
    dispose() {
      query.destroy();
      navMesh.destroy();
    },
  };
}
