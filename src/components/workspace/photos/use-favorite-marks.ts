import { useEffect } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { isFavoriteItem, usePhotoFavoritesStore } from "#src/stores/photos/favorites.ts";
import { postMediaPreviewEvent, useMediaPreviewWindowSync } from "./media-preview/media-preview-events.ts";
import type { FavoriteMarks } from "./media-preview/media-preview.tsx";

/** The pictures that the user likes best, the same in all windows. */
export function useFavoriteMarks(client: LocalServerClient): FavoriteMarks {
  const favorites = usePhotoFavoritesStore();
  const { load, toggle } = favorites;
  const { deviceSn } = client;
  useEffect(() => void load(client), [load, client]);
  useMediaPreviewWindowSync(client, { onFavoriteChanged: () => void load(client) });
  return {
    isFavorite: (item) => isFavoriteItem(favorites, deviceSn, item),
    set: async (item, isFavorite) => {
      await toggle(client, item, isFavorite);
      postMediaPreviewEvent({ type: "favorite-changed", deviceSn, path: item.path, favorite: isFavorite });
    },
  };
}
