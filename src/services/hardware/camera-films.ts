import { cameraFilmPath, type CameraRecordingSegment } from "#src/services/local-server/domains/camera-recordings.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { startOfDay } from "#src/utils/start-of-day.ts";

const PAGE = 20;
/** Films are long, and the way to the device may be slow. */
const FILM_MS = 15 * 60_000;

/** The newest films of a camera, and whether there are older ones. */
export async function listCameraFilms(
  client: Pick<LocalServerClient, "listHardwareCameraRecordings">,
  cameraId: string,
  most: number,
): Promise<{ films: CameraRecordingSegment[]; hasMore: boolean }> {
  const films = new Map<string, CameraRecordingSegment>();
  let cursor: string | undefined;
  do {
    const asked = { limit: PAGE, cursor, timeoutMs: 10_000 };
    const page = await client.listHardwareCameraRecordings(cameraId, asked);
    for (const film of page.items) films.set(film.id, film);
    // A page that leads to itself has no next one.
    cursor = page.next_cursor === cursor ? undefined : page.next_cursor;
  } while (cursor && films.size < most);
  return { films: [...films.values()], hasMore: cursor !== undefined };
}

/** By the days on which they begin, the newest first. */
export function filmDays(films: readonly CameraRecordingSegment[]) {
  const days = new Map<number, CameraRecordingSegment[]>();
  const newest = films.toSorted((a, b) => Date.parse(b.started_at) - Date.parse(a.started_at));
  for (const film of newest) {
    const day = startOfDay(Date.parse(film.started_at));
    days.set(day, [...(days.get(day) ?? []), film]);
  }
  return [...days].map(([day, ofDay]) => ({ day, films: ofDay }));
}

/** A whole film, over whatever way leads to the device. */
export async function bringCameraFilm(
  client: Pick<LocalServerClient, "request">,
  { camera_id, id, bytes }: CameraRecordingSegment,
): Promise<Blob> {
  const asked = { raw: true, maxBytes: bytes, timeoutMs: FILM_MS } as const;
  const response = await client.request(cameraFilmPath(camera_id, id), asked);
  const film = response.ok ? await response.blob() : undefined;
  if (film?.size !== bytes) throw new Error("the film didn't come whole");
  return new Blob([film], { type: "video/mp4" });
}
