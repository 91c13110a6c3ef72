import { useState } from "react";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { PhotoAlbumPanel, type PhotoViewMode } from "./photo-album-panel.tsx";

/** The pictures of the connected device. */
export function PhotosPage() {
  const [viewMode, setViewMode] = useState<PhotoViewMode>("all");
  return (
    <ModuleFrame>
      <PhotoAlbumPanel viewMode={viewMode} onViewModeChange={setViewMode} />
    </ModuleFrame>
  );
}
