import { exportNavMesh, init } from "@recast-navigation/core";
import { generateSoloNavMesh } from "@recast-navigation/generators";
import { navigationCells, type WalkableAreas, walkableTriangles } from "../navigation/walkable.ts";

/** The floor on which one can walk, as a copy that goes from one thread to another. */
export async function builtMesh({ grounds, obstacles }: WalkableAreas): Promise<Uint8Array | undefined> {
  await init();
  const { positions, indices } = walkableTriangles(grounds, obstacles);
  const { success, navMesh } = generateSoloNavMesh(positions, indices, navigationCells());
  if (!success) return undefined;
  const mesh = exportNavMesh(navMesh);
  navMesh.destroy();
  return mesh;
}
