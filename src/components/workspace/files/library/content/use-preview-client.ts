import { useState } from "react";
import { snMatches } from "#shared/device-serial.ts";
import type { NasFileItem } from "#shared/device-files.ts";
import { resolveKind } from "#src/components/preview/resolve-kind.ts";
import {
  currentSessionGeneration,
  type LocalServerClient,
  usesDesktopDeviceMedia,
} from "#src/services/local-server/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { isArchiveItem } from "./file-preview.tsx";

type Playing = { client: LocalServerClient; file: string };

/**
 * Whom the shown file is asked of. A film that the host streams goes on playing while the connection to its device is
 * made anew; anything else that changes ends it.
 */
export function usePreviewClient(
  live: LocalServerClient | null,
  preview: NasFileItem | null,
): LocalServerClient | null {
  const [generation] = useState(currentSessionGeneration);
  const [playing, setPlaying] = useState<Playing>();
  const isSameAccount = currentSessionGeneration() === generation;
  const named = useConnectionStore(({ targetSn, result }) => targetSn ?? result?.deviceSn ?? null);
  const isRecovering = useConnectionStore(({ connectionIntent }) => connectionIntent !== "connect");

  const client = isSameAccount ? live : null;
  const file = preview && JSON.stringify([preview.path, preview.size, preview.updated_at]);
  const mayGoOn =
    isSameAccount &&
    playing?.file === file &&
    (named === null ? isRecovering : snMatches(named, playing?.client.deviceSn));
  const isFilm =
    preview !== null &&
    !isArchiveItem(preview) &&
    resolveKind({ filename: preview.filename, fileType: preview.file_type }) === "video";

  if (client && file !== null && isFilm && usesDesktopDeviceMedia(client, preview.path)) {
    if (playing?.client !== client || playing.file !== file) setPlaying({ client, file });
  } else if (playing && (client || !mayGoOn)) setPlaying(undefined);
  return client ?? (mayGoOn ? (playing?.client ?? null) : null);
}
