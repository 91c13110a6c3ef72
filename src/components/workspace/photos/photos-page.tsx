import { useLocation, useNavigate, useSearch } from "@tanstack/react-router";
import { ChevronLeft } from "lucide-react";
import { useState } from "react";
import { ModuleBackButton } from "#src/components/ui/window/module-back-button.tsx";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { useBeginning } from "#src/components/workspace/layout/rail/place-beginnings.ts";
import { useTranslation } from "#src/i18n/content.ts";
import type { FaceCluster } from "#src/stores/photos/people.ts";
import type { PhotosSearch } from "#src/utils/photos/photos-search.ts";
import { PhotoAlbumPanel, type PhotoViewMode } from "./photo-album-panel.tsx";

declare module "@tanstack/react-router" {
  interface HistoryState {
    photoScreen?: string;
  }
}

export const PhotosPage = () => <Photos key={useBeginning("photos")} />;

/** The pictures of the connected device. A link may lead to one person. */
function Photos() {
  const { t } = useTranslation("content");
  const [viewMode, setViewMode] = useState<PhotoViewMode>("all");
  const search = useSearch({ from: "/workspace/photos" });
  const navigate = useNavigate();
  const { faceClusterId, from } = search;
  const at = useLocation({ select: ({ state }) => state.photoScreen ?? "" });
  const push = (photoScreen: string) => void navigate({ to: "/workspace/photos", search, state: { photoScreen } });
  return (
    <ModuleFrame>
      <h1 className="sr-only">{t("photoAlbum.title")}</h1>
      <PhotoAlbumPanel
        key={faceClusterId}
        viewMode={viewMode}
        onViewModeChange={setViewMode}
        screenHistory={{ at, push }}
        initialFaceClusterId={faceClusterId}
        initialFaceCluster={linkedPerson(search)}
        headerLeading={
          from?.startsWith("/workspace") && (
            <ModuleBackButton
              className="-me-4"
              aria-label={t("photoAlbum.map.back")}
              onClick={() => void navigate({ to: from })}
            >
              <ChevronLeft className="size-4.5" />
            </ModuleBackButton>
          )
        }
      />
    </ModuleFrame>
  );
}

/** What the link says of somebody; only with a name there is something to show. */
function linkedPerson(search: PhotosSearch): FaceCluster | undefined {
  const { faceClusterId: id, faceClusterName: name, facePhotoCount: count = 0 } = search;
  if (!id || !name) return undefined;
  return {
    id,
    name,
    size: count,
    photo_count: count,
    hidden: search.faceHidden === true,
    relationship: "",
    updated_at: 0,
    cover_face_id: search.faceCoverFaceId ?? 0,
    ...(search.faceCoverFileId && { cover_file_id: search.faceCoverFileId }),
    ...(search.faceCoverFilePath && { cover_file_path: search.faceCoverFilePath }),
  };
}
