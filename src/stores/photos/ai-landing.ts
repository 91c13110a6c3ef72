import { flag, list, oneOf, openRecord, optional, or, record, filledText, finite } from "#shared/readers.ts";
import { isMissingListError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { type FaceCluster, readFaceCluster, type SceneCategory } from "#src/services/local-server/domains/photos.ts";
import { lastKnown } from "./last-known.ts";
import { type FaceType, listFaces } from "./people.ts";

/** Their own page has all of them. */
const MOST_FACES = 200;

export type FaceLanding = { clusters: FaceCluster[]; hasHiddenClusters: boolean };

/** Those who can be seen, and, where nobody can, whether some were hidden. */
export async function loadFaceAlbumLandingData(
  client: Pick<LocalServerClient, "listFaceClusters">,
  type: FaceType,
): Promise<FaceLanding> {
  const clusters = await listFaces(client, type, false, MOST_FACES);
  if (clusters.length) return { clusters, hasHiddenClusters: false };
  return { clusters, hasHiddenClusters: (await listFaces(client, type, true, 1)).length > 0 };
}

type Failure = "aiAlbumLoadFailed" | "aiAlbumPartialUnavailable";
export type AiAlbumLanding = {
  humanClusters: FaceCluster[];
  petClusters: FaceCluster[];
  /** Not known when they couldn't be asked for: the way to hidden ones stays open then. */
  hasHiddenClusters: { human?: boolean | undefined; pet?: boolean | undefined };
  sceneCategories: SceneCategory[];
  faceStatus: Record<FaceType, "ready" | "error">;
  /** The device told nothing, or only a part. */
  error?: Failure | undefined;
};

const status = or(oneOf("ready", "error"), "ready" as const);
const clusters = or(list(readFaceCluster, MOST_FACES), []);
const landing = record({
  humanClusters: clusters,
  petClusters: clusters,
  hasHiddenClusters: record({ human: optional(flag), pet: optional(flag) }),
  sceneCategories: or(list(openRecord({ id: filledText(100), count: finite }), 100), []),
  faceStatus: record({ human: status, pet: status }),
});

/** What the device has sorted by itself. Each part may fail alone. */
export async function loadAiAlbumLanding(
  client: Pick<LocalServerClient, "listFaceClusters" | "listSceneCategoryCounts">,
): Promise<AiAlbumLanding> {
  const [human, pet, scenes] = await Promise.allSettled([
    loadFaceAlbumLandingData(client, "human"),
    loadFaceAlbumLandingData(client, "pet"),
    client.listSceneCategoryCounts().catch((error: unknown) => {
      // A device that sorts by no scenes has none.
      if (isMissingListError(error)) return { categories: [] };
      throw error;
    }),
  ]);
  const failed = [human, pet, scenes].filter((outcome) => outcome.status === "rejected");
  for (const { reason } of failed) console.info("[photos] a part of the albums can't be read", reason);
  const facesOf = (outcome: typeof human) =>
    outcome.status === "fulfilled"
      ? { clusters: outcome.value.clusters, hasHidden: outcome.value.hasHiddenClusters, status: "ready" as const }
      : { clusters: [], hasHidden: undefined, status: "error" as const };
  const [people, pets] = [facesOf(human), facesOf(pet)];
  const error: Failure = failed.length === 3 ? "aiAlbumLoadFailed" : "aiAlbumPartialUnavailable";
  return {
    humanClusters: people.clusters,
    petClusters: pets.clusters,
    hasHiddenClusters: { human: people.hasHidden, pet: pets.hasHidden },
    sceneCategories: scenes.status === "fulfilled" ? scenes.value.categories.filter(({ count }) => count > 0) : [],
    faceStatus: { human: people.status, pet: pets.status },
    ...(failed.length && { error }),
  };
}

/** Nothing while it isn't known yet. */
export const useAiAlbumLandingData = lastKnown<AiAlbumLanding>("sorted", landing, loadAiAlbumLanding);
