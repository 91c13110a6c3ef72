import { useState } from "react";
import { PhotoAlbumPanel, type PhotoViewMode } from "#src/components/workspace/photos/index.ts";
import { FileQuestions } from "#src/components/workspace/file-questions/file-questions.tsx";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useWayToDevice } from "./use-way-to-device.ts";
import { ViewerFrame } from "./viewer-frame.tsx";

/** The pictures of a device in a window of their own. */
export function PhotosViewer({ title, client: opened }: { title: string; client: LocalServerClient }) {
  const client = useWayToDevice(opened);
  const [viewMode, setViewMode] = useState<PhotoViewMode>("all");
  return (
    <ViewerFrame title={title}>
      <div className="flex h-full flex-col">
        <PhotoAlbumPanel client={client} belowTitleBar viewMode={viewMode} onViewModeChange={setViewMode} />
      </div>
      <FileQuestions />
    </ViewerFrame>
  );
}
