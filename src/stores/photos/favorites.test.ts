import { expect, test } from "vitest";
import { mediaItem } from "#shared/media-item.ts";
import { isFavoriteItem, usePhotoFavoritesStore } from "./favorites.ts";

test("two quick presses end at the device as the user sees them, however slow the first is", async () => {
  const item = mediaItem({ path: "/boat.jpg", filename: "boat.jpg", file_type: 1, size: 9 })!;
  const slow = Promise.withResolvers<void>();
  const told: boolean[] = [];
  const client = {
    deviceSn: "A",
    ensureAuth: async () => {},
    listMediaFavorites: async () => ({ items: [] }),
    setMediaFavorite: async ({ favorite }: { favorite: boolean }) => {
      if (favorite) await slow.promise;
      told.push(favorite);
      return { favorite };
    },
  } as unknown as Parameters<ReturnType<typeof usePhotoFavoritesStore.getState>["toggle"]>[0];
  const { load, toggle } = usePhotoFavoritesStore.getState();
  const isSeen = () => isFavoriteItem(usePhotoFavoritesStore.getState(), "A", item);
  await load(client);
  const presses = [toggle(client, item, true), toggle(client, item, false)];
  expect(isSeen()).toBe(false);
  slow.resolve();
  await Promise.all(presses);
  expect([isSeen(), told]).toEqual([false, [true, false]]);
  usePhotoFavoritesStore.setState(usePhotoFavoritesStore.getInitialState(), true);
});
