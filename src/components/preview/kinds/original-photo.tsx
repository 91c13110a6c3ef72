import { ImageOff } from "lucide-react";
import { useState } from "react";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { drawablePhoto } from "#src/utils/phone-photo.ts";
import type { KindInputs } from "./kind-inputs.ts";
import { useWholeFile, WholeFileState } from "./whole-file/whole-file.tsx";

const ORIGINAL_FALLBACK_MAX_BYTES = 50 * 1024 * 1024;

const open = (bytes: Uint8Array<ArrayBuffer>) => new Blob([bytes]);

/** What phones write, and no browser here draws. */
const PHONE_PHOTO = /\.hei[cf]$/i;
const decode = (bytes: Uint8Array<ArrayBuffer>) => drawablePhoto(open(bytes), 0.92);

/** A picture of which the device has no copy, fetched as a whole. That can take a while, so it tells how far it is. */
export function OriginalPhoto(file: KindInputs) {
  const { t } = useTranslation();
  const { content, failure, progress, tryAgain } = useWholeFile(
    file,
    ORIGINAL_FALLBACK_MAX_BYTES,
    PHONE_PHOTO.test(file.filename) ? decode : open,
  );
  const [isBroken, setBroken] = useState(false);
  if (isBroken || failure === "unreadable")
    return <EmptyState className="h-full" icon={ImageOff} title={t("preview.cantLoadImage")} description={file.path} />;
  if (!content) return <WholeFileState file={file} failure={failure} progress={progress} onRetry={tryAgain} />;
  const draw = (image: HTMLImageElement | null) => {
    const address = URL.createObjectURL(content);
    if (image) image.src = address;
    return () => URL.revokeObjectURL(address);
  };
  return (
    <div className="grid h-full min-h-0 place-items-center">
      <img
        ref={draw}
        alt={file.filename}
        className="max-h-full min-h-0 max-w-full rounded-control object-contain"
        onError={() => setBroken(true)}
      />
    </div>
  );
}
