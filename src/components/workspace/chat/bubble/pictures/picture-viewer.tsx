import { ImagePreviewModal } from "#src/components/workspace/chat-content/media/later-image-preview.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import type { Picture } from "./sources.ts";

const LARGE = 1440;

type PictureViewerProps = { pictures: readonly Picture[]; shown: number | undefined; onClose: () => void };

/** The pictures of a message in full size, beginning with the one that was chosen. */
export function PictureViewer({ pictures, shown, onClose }: PictureViewerProps) {
  const client = useLocalServerClient();
  if (shown === undefined) return null;
  const images = pictures.map(({ url, path }) => {
    const stored = client && path ? [client.getThumbnailUrl(path, LARGE), client.getViewUrl(path)] : [];
    const [src = "", fallback] = url ? [url, ...stored] : stored;
    return { src, fallback };
  });
  return <ImagePreviewModal open images={images} initialIndex={shown} onClose={onClose} />;
}
