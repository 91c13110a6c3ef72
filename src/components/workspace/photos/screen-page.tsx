import { useEffect, useState } from "react";
import { onFocus } from "#src/services/page/on-return.ts";
import type { FaceCluster } from "#src/stores/photos/people.ts";
import { mergeClusterSelection } from "#src/utils/photos/map/cluster-query.ts";
import { AlbumPage } from "./albums/album-page.tsx";
import { RecentlyDeletedPage } from "./albums/recently-deleted-page.tsx";
import { ScenePage } from "./albums/scene-page.tsx";
import { FavoritesPage, VideosPage } from "./albums/system-album-page.tsx";
import type { DetailPageProps } from "./detail/photo-detail.tsx";
import { FacesPage } from "./people/faces-page.tsx";
import { PersonPage } from "./people/person-page.tsx";
import { PhotoMapClusterPhotosView } from "./photo-map/photo-map-photos-view.tsx";
import { PhotoMapView } from "./photo-map/photo-map-view.tsx";
import { PhotoPlacesView, PhotoPlaceView } from "./photo-map/photo-places-view.tsx";
import { type PhotoScreen, screenBefore } from "./photo-screens.ts";

type ScreenPageProps = Omit<DetailPageProps, "onBack" | "refreshKey"> & {
  screen: PhotoScreen;
  refreshKey: number;
  onOpen: (screen: PhotoScreen) => void;
  /** News of somebody come late, when another page may be open already. */
  onPerson: (id: number, cluster: FaceCluster) => void;
  onOpenVoicePerson?: ((id: number) => void) | undefined;
};

/** What was opened from the albums: it has the whole area, and leads back. */
export function ScreenPage({ screen, refreshKey, onOpen, onPerson, onOpenVoicePerson, ...inputs }: ScreenPageProps) {
  const onBack = () => onOpen(screenBefore(screen));
  const page = { ...inputs, refreshKey, onBack };
  // Another window or computer may have changed them meanwhile. Lists of pictures look for news by themselves: reading all of
  // a long one again would take hundreds of requests.
  const [returns, setReturns] = useState(0);
  useEffect(() => onFocus(() => setReturns((before) => before + 1)), []);
  const { client, belowTitleBar } = inputs;
  switch (screen.kind) {
    case "favorites":
      return <FavoritesPage {...page} />;
    case "videos":
      return <VideosPage {...page} />;
    case "deleted":
      return <RecentlyDeletedPage {...page} />;
    case "album":
      return <AlbumPage key={screen.id} {...page} albumId={screen.id} />;
    case "scene":
      return <ScenePage key={screen.category.id} {...page} category={screen.category} />;
    case "faces":
      return (
        <FacesPage
          client={client}
          belowTitleBar={belowTitleBar}
          refreshKey={refreshKey + returns}
          showsHidden={screen.showsHidden}
          onShowHidden={() => onOpen({ kind: "faces", showsHidden: true })}
          onOpen={(cluster, type) => onOpen({ kind: "person", type, cluster })}
          onBack={onBack}
        />
      );
    case "person":
      return (
        <PersonPage
          key={screen.cluster.id}
          {...page}
          type={screen.type}
          cluster={screen.cluster}
          onCluster={(cluster) => onPerson(screen.cluster.id, cluster)}
          onOpenVoicePerson={onOpenVoicePerson}
        />
      );
    case "map":
      return (
        <PhotoMapView
          client={client}
          refreshKey={refreshKey}
          restoreView={screen.restores}
          onOpenCluster={(parts) => onOpen({ kind: "places", selection: mergeClusterSelection(parts) })}
          onBack={onBack}
          onOpenPlaces={() => onOpen({ kind: "countries" })}
          onDecline={onBack}
        />
      );
    case "countries":
      return (
        <PhotoPlacesView
          client={client}
          belowTitleBar={belowTitleBar}
          refreshKey={refreshKey}
          onOpen={(place) => onOpen({ kind: "place", place })}
          onBack={onBack}
        />
      );
    case "place":
      return <PhotoPlaceView {...page} place={screen.place} />;
    case "places":
      return <PhotoMapClusterPhotosView {...page} selection={screen.selection} />;
    // The albums themselves are never left for it.
    case "home":
      return null;
  }
}
