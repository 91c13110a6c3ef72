// A worker has no origin to name.
/* oxlint-disable unicorn/require-post-message-target-origin */
import { exportNavMesh, init } from "@recast-navigation/core";
import { generateSoloNavMesh } from "@recast-navigation/generators";
import { navigationCells, type WalkableTriangles } from "../navigation/walkable.ts";

// Half a second for a large office: too long for the page.
self.addEventListener("message", ({ data }: MessageEvent<WalkableTriangles>) => {
  const build = async () => {
    await init();
    const { success, navMesh } = generateSoloNavMesh(data.positions, data.indices, navigationCells());
    return success ? exportNavMesh(navMesh) : undefined;
  };
  build().then(
    (mesh) => self.postMessage({ mesh }),
    () => self.postMessage({}),
  );
});
