import { ImageOff } from "lucide-react";
import { useState } from "react";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { useDevicePlayUrl } from "#src/hooks/use-device-play-url.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { isSvg } from "#src/utils/media/image-names.ts";
import { DrawingPreview } from "./drawing-preview.tsx";
import type { KindInputs } from "./kind-inputs.ts";

/** Pictures that every browser draws from their own file. Of others the device has a copy. */
const DRAWN = /\.(?:jpe?g|png|gif|webp|bmp|avif|ico)$/i;
const LARGE = 1440;

export const ImagePreview = (file: KindInputs) =>
  isSvg(undefined, file.filename) ? <DrawingPreview {...file} /> : <PhotoPreview {...file} />;

function PhotoPreview({ client, path, filename }: KindInputs) {
  const { t } = useTranslation();
  const [failures, setFailures] = useState(0);
  const [openedAt] = useState(Date.now);
  const original = useDevicePlayUrl(client, path);
  if (!original) return null;
  const copy = client.getThumbnailUrl(path, LARGE, openedAt);
  const address = (DRAWN.test(filename) ? [original, copy] : [copy, original])[failures];
  if (!address)
    return <EmptyState className="h-full" icon={ImageOff} title={t("preview.cantLoadImage")} description={path} />;
  return (
    <div className="grid h-full min-h-0 place-items-center p-6">
      <img
        key={failures}
        src={address}
        alt={filename}
        decoding="async"
        className="max-h-full min-h-0 max-w-full rounded-control object-contain"
        onError={() => setFailures(failures + 1)}
      />
    </div>
  );
}
