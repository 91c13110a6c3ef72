import { importNavMesh, init, NavMeshQuery } from "@recast-navigation/core";
import type { Point } from "../domain/geometry.ts";
import type { OfficeRoomLayout } from "../domain/room-layout.ts";
import type { OfficeSpatialObject } from "../domain/spatial-object.ts";
import { townWalkableTriangles } from "../navigation/walkable.ts";
import type { FindWay } from "./walkers.ts";

/** The ways of one world, and what can be asked about them. */
export interface TownWays {
  findWay: FindWay;
  isReachable(origins: readonly Point[], target: Point): boolean;
  resolveReachablePoint(request: { origins: readonly Point[]; candidates: readonly Point[] }): Point | undefined;
  dispose(): void;
}

const MESH_NEAR = 0.72;
const WAY_END = 0.42;
const SEARCH = { halfExtents: { x: 1.2, y: 1, z: 1.2 } };
const apart = (left: Point, right: Point) => Math.hypot(left.x - right.x, left.z - right.z);

/** Built beside the page. Undefined when it can't be: then everybody goes straight. */
export async function findTownWays(
  room: OfficeRoomLayout,
  objects: readonly OfficeSpatialObject[],
  signal: AbortSignal,
): Promise<TownWays | undefined> {
  const worker = new Worker(new URL("./ways.worker.ts", import.meta.url), { type: "module" });
  try {
    const { positions, indices } = townWalkableTriangles(room, objects);
    const built = new Promise<Uint8Array | undefined>((resolve) => {
      worker.addEventListener("message", ({ data }: MessageEvent<{ mesh?: Uint8Array }>) => resolve(data.mesh));
      worker.addEventListener("error", () => resolve(undefined));
      signal.addEventListener("abort", () => resolve(undefined));
      // A worker has no origin to name.
      // oxlint-disable-next-line unicorn/require-post-message-target-origin
      worker.postMessage({ positions, indices });
    });
    const [mesh] = await Promise.all([built, init()]);
    return mesh && !signal.aborted ? waysOf(mesh) : undefined;
  } catch {
    return undefined;
  } finally {
    worker.terminate();
  }
}

function waysOf(exported: Uint8Array): TownWays {
  const { navMesh } = importNavMesh(exported);
  const query = new NavMeshQuery(navMesh);
  const onMesh = (point: Point) => {
    const { success, point: found } = query.findClosestPoint({ x: point.x, y: 0, z: point.z }, SEARCH);
    return success ? found : undefined;
  };
  const way = (from: Point, to: Point) => {
    const { success, path } = query.computePath(from, to);
    return success ? path : [];
  };
  const leadsTo = (origins: readonly Point[], target: Point) =>
    origins.some((origin) => {
      const start = onMesh(origin);
      const end = start && way(start, target).at(-1);
      return end !== undefined && apart(end, target) <= WAY_END;
    });
  return {
    findWay(from, to) {
      const [start, end] = [onMesh(from), onMesh(to)];
      const corners = start && end ? way(start, end) : [];
      return [...corners.map(({ x, z }) => ({ x, y: to.y, z })), to];
    },
    isReachable(origins, target) {
      const near = onMesh(target);
      return near !== undefined && apart(near, target) <= MESH_NEAR && leadsTo(origins, near);
    },
    resolveReachablePoint({ origins, candidates }) {
      for (const candidate of candidates) {
        const near = onMesh(candidate);
        if (near && apart(near, candidate) <= 0.24 && leadsTo(origins, near)) return { ...near, y: candidate.y };
      }
      return undefined;
    },
    dispose() {
      query.destroy();
      navMesh.destroy();
    },
  };
}
