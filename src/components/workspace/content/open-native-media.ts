import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { MediaSource } from "#src/stores/photos/media-timeline.ts";
import { desktop } from "#src/utils/desktop.ts";

/** More neighbours than that would only be carried from window to window. */
const RUN = 500;

/** Opens a picture in the window for media, with those around it. False where there is none: it is shown in place then. */
export async function openNativeMedia(
  { baseUrl, deviceSn }: Pick<LocalServerClient, "baseUrl" | "deviceSn">,
  source: MediaSource,
  place: number,
): Promise<boolean> {
  const open = desktop()?.previewWindow?.open;
  if (!open) return false;
  let first = place;
  let end = place + 1;
  while (first > 0 && source.item(first - 1) && place - first < RUN / 2) first -= 1;
  while (source.item(end) && end - first < RUN) end += 1;
  const items = Array.from({ length: end - first }, (_, at) => source.item(first + at)).filter(
    (item) => item !== undefined,
  );
  return open({ mode: "media", baseUrl, deviceSn, items, initialIndex: place - first }).then(
    () => true,
    () => false,
  );
}
