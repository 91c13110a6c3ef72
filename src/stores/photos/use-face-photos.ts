import { useEffect, useMemo, useRef, useState } from "react";
import type { MediaItem } from "#shared/media-item.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { readFacePhoto } from "#src/services/local-server/domains/photos.ts";
import { settled } from "#src/services/local-server/settled.ts";
import { type FacePhotoEntry, facePhotosToItems } from "#src/utils/photos/media-converters.ts";
import { newestQuestion } from "#src/utils/session/index.ts";
import { growingSource, listSource, type MediaSource } from "./media-timeline.ts";

const PAGE = 2500;
/** What was read is drawn before more comes. */
const REST_MS = 300;
/** After a failure, and twice as long after each further one: a long list is a lot to ask for again and again. */
const ANOTHER_TRY_MS = 3000;

const entriesOf = ({ photos }: { photos: readonly unknown[] }): FacePhotoEntry[] =>
  facePhotosToItems(photos.flatMap((row) => readFacePhoto(row) ?? []));
/** Somebody may be in one picture twice. */
const itemsOf = (photos: readonly FacePhotoEntry[]): MediaItem[] => [
  ...new Map(photos.map(({ media }) => [media.path, media])).values(),
];

type Listed = {
  id: number;
  photos: readonly FacePhotoEntry[];
  limit: number;
  hasMore: boolean;
  failure?: unknown;
  failures?: number;
};
export type FacePhotos = {
  source: MediaSource;
  isRead: boolean;
  failure: unknown;
  /** Those faces that these pictures were chosen for. */
  facesOf: (paths: ReadonlySet<string>) => number[];
  /** Gives the person's faces in these pictures to somebody else, or to somebody new. */
  move: (paths: ReadonlySet<string>, to: { target_id: number } | { name: string }) => Promise<unknown>;
  refresh: () => void;
  /** Also those that nobody has scrolled to. */
  loadAll: () => Promise<MediaItem[]>;
};

/** The pictures of one person. A device tells them from the first one on, so each further page is a longer list. */
export function useFacePhotos(client: LocalServerClient, id: number, expected: number): FacePhotos {
  const [listed, setListed] = useState<Listed>();
  const [questions] = useState(newestQuestion);
  const own = listed?.id === id ? listed : undefined;

  const read = (limit = own?.limit ?? PAGE, [device, face]: readonly [LocalServerClient, number] = [client, id]) =>
    questions.ask(async (isNewest) => {
      try {
        const photos = entriesOf(await device.listFaceClusterPhotos(face, limit));
        if (!isNewest()) return;
        const isFull = photos.length >= limit && (expected <= 0 || photos.length < expected);
        setListed((before) => {
          const hasGrown = before?.id !== face || photos.length > before.photos.length || limit <= before.limit;
          return { id: face, photos, limit, hasMore: isFull && hasGrown };
        });
      } catch (failure) {
        if (!isNewest()) return;
        console.warn("[photos] the pictures of somebody can't be read", failure);
        setListed((before) =>
          before?.id === face
            ? { ...before, failure, failures: (before.failures ?? 0) + 1 }
            : { id: face, photos: [], limit: PAGE, hasMore: false, failure },
        );
      }
    });
  const latest = useRef(read);
  useEffect(() => {
    latest.current = read;
  });
  useEffect(() => {
    // On another way to the device the list stays as long as it is.
    void latest.current(undefined, [client, id]);
    return questions.drop;
  }, [client, id, questions]);

  // All of them come by themselves: the track beside them stands for the whole list.
  useEffect(() => {
    if (!own?.hasMore) return undefined;
    const next = own.limit * 2;
    const limit = expected > own.limit ? Math.min(next, expected) : next;
    const rest = own.failures ? ANOTHER_TRY_MS * 2 ** (own.failures - 1) : REST_MS;
    const timer = setTimeout(() => void latest.current(limit), rest);
    return () => clearTimeout(timer);
  }, [own, expected]);

  const photos = own?.photos;
  const limit = own?.hasMore ? Math.max(expected, own.limit) : undefined;
  const source = useMemo(() => {
    const items = itemsOf(photos ?? []);
    if (limit === undefined) return listSource(items);
    return growingSource(items, async () => itemsOf(entriesOf(await client.listFaceClusterPhotos(id, limit))));
  }, [photos, limit, client, id]);
  const facesOf = (paths: ReadonlySet<string>, among = photos ?? []) =>
    among.flatMap(({ faceId, media }) => (paths.has(media.path) ? [faceId] : []));
  const readAll = async () => entriesOf(await client.listFaceClusterPhotos(id, limit ?? own?.limit ?? PAGE));
  return {
    source,
    isRead: own !== undefined,
    failure: own?.failure,
    facesOf,
    move: async (paths, to) => {
      // All of them may have been chosen before they were listed.
      const faces = facesOf(paths, own?.hasMore ? await readAll() : undefined);
      // After a lost answer a second order would make somebody new once more, without a picture.
      const areMoved = async () => {
        const left = await readAll();
        return !left.some(({ faceId }) => faces.includes(faceId)) || undefined;
      };
      return settled<unknown>(() => client.reassignFacePhotos(id, faces, to), areMoved);
    },
    refresh: () => void read(),
    loadAll: () => source.load(Array.from({ length: source.total }, (_, place) => place)),
  };
}
