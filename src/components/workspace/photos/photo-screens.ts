import type { SceneCategory } from "#src/services/local-server/domains/photos.ts";
import type { FaceCluster, FaceType } from "#src/stores/photos/people.ts";
import type { ClusterSelection } from "#src/utils/photos/map/cluster-query.ts";
import type { PhotoPlace } from "./photo-map/photo-places-view.tsx";

/** What the library shows in place of its pictures by time. */
export type PhotoScreen =
  | { kind: "home" | "favorites" | "videos" | "deleted" }
  | { kind: "album"; id: number }
  /** With the view that it had, or with all places. */
  | { kind: "map"; restores: boolean }
  | { kind: "places"; selection: ClusterSelection }
  | { kind: "countries" }
  | { kind: "place"; place: PhotoPlace }
  | { kind: "faces"; showsHidden: boolean }
  | { kind: "person"; type: FaceType; cluster: FaceCluster }
  | { kind: "scene"; category: SceneCategory };

/** Where the way back leads. */
export function screenBefore(screen: PhotoScreen): PhotoScreen {
  if (screen.kind === "places" || screen.kind === "countries") return { kind: "map", restores: true };
  if (screen.kind === "place") return { kind: "countries" };
  if (screen.kind === "person" || (screen.kind === "faces" && screen.showsHidden))
    return { kind: "faces", showsHidden: false };
  return { kind: "home" };
}
