import { RefreshCw } from "lucide-react";
import { useState } from "react";
import { IconButton } from "#src/components/ui/icon-button.tsx";
import { PhotoAlbumPanel, type PhotoViewMode } from "#src/components/workspace/photos/index.ts";
import { FileQuestions } from "#src/components/workspace/file-questions/file-questions.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useWayToDevice } from "./use-way-to-device.ts";
import { ViewerFrame } from "./viewer-frame.tsx";

/** The pictures of a device in a window of their own. */
export function PhotosViewer({ title, client: opened }: { title: string; client: LocalServerClient }) {
  const { t } = useTranslation("content");
  const client = useWayToDevice(opened);
  const [refreshKey, setRefreshKey] = useState(0);
  const [viewMode, setViewMode] = useState<PhotoViewMode>("all");
  return (
    <ViewerFrame
      title={title}
      actions={
        <IconButton label={t("files.refresh")} onClick={() => setRefreshKey((before) => before + 1)}>
          <RefreshCw className="size-4" strokeWidth={1.75} />
        </IconButton>
      }
    >
      <div className="flex h-full flex-col">
        <PhotoAlbumPanel
          client={client}
          belowTitleBar
          viewMode={viewMode}
          onViewModeChange={setViewMode}
          refreshKey={refreshKey}
        />
      </div>
      <FileQuestions />
    </ViewerFrame>
  );
}
