import { Crowd, init, NavMeshQuery, type Vector3 } from "@recast-navigation/core";
import { generateSoloNavMesh } from "@recast-navigation/generators";
import {
  OFFICE_FURNITURE_CATALOG,
  townDefaultLayoutV1,
} from "#src/components/workspace/community/agent-office/application/default-layouts.ts";
import { projectTownLayout } from "#src/components/workspace/community/agent-office/application/projection.ts";
import { officeRoomLayout } from "#src/components/workspace/community/agent-office/domain/room-layout.ts";
import {
  navigationCells,
  townWalkableAreas,
  walkableTriangles,
} from "#src/components/workspace/community/agent-office/navigation/walkable.ts";
import { timeOf } from "./row.ts";

/** The usual office for so many figures, and the floor on which they walk. */
export async function officeFloor(figures: number) {
  await init();
  const room = officeRoomLayout(figures);
  const layout = townDefaultLayoutV1(figures);
  const world = projectTownLayout({ layout, catalog: OFFICE_FURNITURE_CATALOG, room });
  const { grounds, obstacles } = townWalkableAreas(room, world.spatialObjects);
  const { positions, indices } = walkableTriangles(grounds, obstacles);
  const mesh = generateSoloNavMesh(positions, indices, navigationCells());
  if (!mesh.success) throw new Error(mesh.error);
  const { navMesh } = mesh;
  const query = new NavMeshQuery(navMesh);
  /** The library's own crowd goes there; answers how long its steps take. */
  const timeOfCrowd = (walks: readonly { from: Vector3; to: Vector3 }[], frames: number) => {
    const crowd = new Crowd(navMesh, { maxAgents: figures, maxAgentRadius: 0.3 });
    for (const { from, to } of walks)
      crowd.addAgent(from, { radius: 0.28, height: 1.72, maxSpeed: 1.25, maxAcceleration: 12 }).requestMoveTarget(to);
    return timeOf(() => {
      for (let frame = 0; frame < frames; frame++) crowd.update(1 / 60);
    });
  };
  return { world, navMesh, query, timeOfCrowd };
}
