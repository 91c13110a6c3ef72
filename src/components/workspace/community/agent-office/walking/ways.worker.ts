// A worker has no origin to name.
/* oxlint-disable unicorn/require-post-message-target-origin */
import type { WalkableAreas } from "../navigation/walkable.ts";
import { builtMesh } from "./mesh.ts";

// Half a second for a large office: too long for the page.
self.addEventListener("message", ({ data }: MessageEvent<WalkableAreas>) => {
  builtMesh(data).then(
    (mesh) => self.postMessage({ mesh }),
    () => self.postMessage({}),
  );
});
