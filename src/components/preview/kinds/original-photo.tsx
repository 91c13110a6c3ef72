import { useState } from "react";
import { drawablePhoto } from "#src/utils/phone-photo.ts";
import { UnsupportedPreview } from "../unsupported-preview.tsx";
import type { KindInputs } from "./kind-inputs.ts";
import { useWholeFile, WholeFileState } from "./whole-file/whole-file.tsx";

const ORIGINAL_FALLBACK_MAX_BYTES = 50 * 1024 * 1024;

/** How the pictures begin that every browser draws, whatever their names say: JPEG, PNG, GIF, WebP, BMP. */
const DRAWN = /^(?:\xff\xd8\xff|\x89PNG|GIF8|RIFF|BM)/;
const open = (bytes: Uint8Array<ArrayBuffer>) => ({
  photo: new Blob([bytes]),
  isDrawnByAll: DRAWN.test(String.fromCharCode(...bytes.subarray(0, 4))),
});

/** What phones write, and no browser here draws. */
const PHONE_PHOTO = /\.hei[cf]$/i;
const decode = async (bytes: Uint8Array<ArrayBuffer>) => ({
  photo: await drawablePhoto(new Blob([bytes]), 0.92),
  isDrawnByAll: false,
});

/** A picture of which the device has no copy, fetched as a whole. That can take a while, so it tells how far it is. */
export function OriginalPhoto(file: KindInputs) {
  const { content, failure, progress, tryAgain } = useWholeFile(
    file,
    ORIGINAL_FALLBACK_MAX_BYTES,
    PHONE_PHOTO.test(file.filename) ? decode : open,
  );
  const [isBroken, setBroken] = useState(false);
  if (!content) return <WholeFileState file={file} failure={failure} progress={progress} onRetry={tryAgain} />;
  if (isBroken) return <UnsupportedPreview {...file} reason={content.isDrawnByAll ? "damaged" : "thisType"} />;
  const draw = (image: HTMLImageElement | null) => {
    const address = URL.createObjectURL(content.photo);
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
