import type { MediaItem } from "#shared/media-item.ts";
import { trimEnd } from "#shared/trim-end.ts";
import { normalizeTaskPath } from "#src/utils/device-files/paths.ts";

/** For devices that say nothing about how alike is alike. */
const SIMILAR_DISTANCE_MAX_FALLBACK = 0.35;

export type SimilarHit = {
  /** The folder that holds the file. */
  path: string;
  name: string;
  file_id: string;
  file_type: number;
  size: number;
  created_at: number;
  distance?: number | undefined;
};

function hitToMediaItem({ path, name, file_id, file_type, size, created_at }: SimilarHit): MediaItem {
  const folder = trimEnd(path, "/");
  return {
    path: folder ? `${folder}/${name}` : name,
    ...(file_id && { uni_key: file_id }),
    filename: name,
    file_type,
    size,
    created_at,
    updated_at: created_at,
    taken_at: created_at,
    thumbnail_ready: true,
    source: "user",
  };
}

/**
 * What really looks like a photo, each once and without the photo itself. Devices that cut nothing off would show the
 * nearest of a library that has nothing alike.
 */
export function similarHitsToItems(
  hits: readonly SimilarHit[],
  sourcePath: string,
  distanceMax: number | undefined,
): MediaItem[] {
  const most = distanceMax && distanceMax > 0 ? distanceMax : SIMILAR_DISTANCE_MAX_FALLBACK;
  const seen = new Set([normalizeTaskPath(sourcePath)]);
  return hits.flatMap((hit) => {
    if (hit.distance !== undefined && hit.distance >= most) return [];
    const item = hitToMediaItem(hit);
    const path = normalizeTaskPath(item.path);
    if (seen.has(path)) return [];
    seen.add(path);
    return [item];
  });
}
