import type { ReactNode } from "react";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { DesktopModuleHeader } from "#src/components/ui/window/desktop-module-header.tsx";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { FaceCluster } from "#src/stores/photos/people.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { sessionKey } from "#src/utils/session/index.ts";
import { PhotoLibrary } from "./photo-library.tsx";
import type { ScreenHistory } from "./use-screens.ts";

export type PhotoViewMode = "all" | "month" | "year";

export type PhotoAlbumPanelProps = {
  viewMode: PhotoViewMode;
  onViewModeChange: (mode: PhotoViewMode) => void;
  /** Another value reads everything anew. */
  refreshKey?: number;
  /** Stands first in the bar. */
  headerLeading?: ReactNode;
  /** The bar lies below that of a window of its own. */
  belowTitleBar?: boolean;
  /** Somebody to open at the start, and what is known of them before the device has answered. */
  initialFaceClusterId?: number | undefined;
  initialFaceCluster?: FaceCluster | undefined;
  screenHistory?: ScreenHistory;
  /** Shows the meetings in which somebody's voice was heard. */
  onOpenVoicePerson?: ((id: number) => void) | undefined;
  /** In a window that is connected to nothing, the device whose pictures it shows. */
  client?: LocalServerClient;
};

/** The pictures and films of a device. Another device or account begins anew, with nothing of the former one. */
export function PhotoAlbumPanel({ client: viewed, ...inputs }: PhotoAlbumPanelProps) {
  const connected = useStandingLocalServerClient();
  const client = viewed ?? connected;
  if (client) return <PhotoLibrary key={`${client.deviceSn} ${sessionKey()}`} client={client} {...inputs} />;
  return (
    <>
      {inputs.headerLeading && <DesktopModuleHeader titlebar={!inputs.belowTitleBar} start={inputs.headerLeading} />}
      <DataUnavailableState className="min-h-0 flex-1" availability="unavailable" />
    </>
  );
}
