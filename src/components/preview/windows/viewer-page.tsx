import { FileQuestion } from "lucide-react";
import { useEffect, useMemo } from "react";
import type { ViewerPayload } from "#shared/bridge/preview-calls.ts";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { DesktopWindowControls } from "#src/components/ui/window/desktop-window-controls.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { createLocalServerClient, primeLocalServerAuthToken } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { FilePreviewContent } from "../file-preview-content.tsx";
import type { KindInputs } from "../kinds/kind-inputs.ts";
import { AppViewer } from "./app-viewer.tsx";
import { MediaViewer } from "./media-viewer.tsx";
import { PhotosViewer } from "./photos-viewer.tsx";
import { ViewerFrame } from "./viewer-frame.tsx";

/** What a viewer's window was opened for. */
export function ViewerPage({ payload }: { payload: ViewerPayload | undefined }) {
  const { t } = useTranslation();
  const client = useMemo(() => payload && clientOf(payload), [payload]);
  useEffect(() => desktop()?.previewWindow?.reportDrawn?.(), []);
  if (!payload || !client || (payload.mode === "media" && !payload.items.length)) {
    return (
      <ViewerFrame title="Morvane Tolv">
        <EmptyState className="h-full" icon={FileQuestion} title={t("preview.noContent")} />
      </ViewerFrame>
    );
  }
  if (payload.mode === "media") return <MediaViewer {...payload} client={client} />;
  if (payload.mode === "photos") return <PhotosViewer title={payload.title} client={client} />;
  if (payload.mode === "app") return <AppViewer {...payload} />;
  return <FileViewer file={{ client, ...payload.file }} />;
}

function FileViewer({ file }: { file: KindInputs }) {
  useEffect(() => {
    document.title = file.filename;
  }, [file.filename]);
  return (
    <main className="h-dvh bg-surface">
      <FilePreviewContent isWindow {...file} headerActions={<DesktopWindowControls />} />
    </main>
  );
}

function clientOf({ baseUrl, deviceSn, localAccessToken }: ViewerPayload) {
  // Spares the exchange of a token. One that isn't good any more is refused, and the client gets its own.
  if (localAccessToken) primeLocalServerAuthToken(deviceSn, localAccessToken);
  return createLocalServerClient(baseUrl, deviceSn, undefined, true);
}
