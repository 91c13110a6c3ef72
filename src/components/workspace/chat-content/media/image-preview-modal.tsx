import { ChevronLeft, ChevronRight, X } from "lucide-react";
import { useEffect, useState } from "react";
import { DevicePicture } from "#src/components/preview/device-picture.tsx";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { ViewerOverlay } from "#src/components/ui/viewer-overlay.tsx";
import { useTranslation } from "#src/i18n/chat.ts";

/** An address, and one to try when nothing comes from it. */
export type PreviewImage = string | { src: string; fallback?: string | undefined };

type ImagePreviewModalProps = {
  images: readonly PreviewImage[];
  initialIndex?: number;
  open: boolean;
  onClose: () => void;
};

/** Pictures in their full size, one at a time. */
export function ImagePreviewModal({ images, initialIndex = 0, open, onClose }: ImagePreviewModalProps) {
  const { t } = useTranslation("chat");
  if (!open || images.length === 0) return null;
  const first = Math.min(Math.max(initialIndex, 0), images.length - 1);
  return (
    <ViewerOverlay open ariaLabel={t("imagePreview.title")} onClose={onClose} className="bg-canvas">
      <Pictures key={first} images={images} first={first} onClose={onClose} />
    </ViewerOverlay>
  );
}

const control =
  "grid size-10 cursor-pointer place-items-center rounded-control text-secondary hover:bg-fill-hover hover:text-primary disabled:invisible";

function Pictures({ images, first, onClose }: { images: readonly PreviewImage[]; first: number; onClose: () => void }) {
  const { t } = useTranslation("chat");
  const [at, setAt] = useState(first);
  const last = images.length - 1;
  // At first the focus is on the dialog around all this.
  useEffect(() => {
    const turn = ({ key }: KeyboardEvent) => {
      const step = { ArrowLeft: -1, ArrowRight: 1 }[key];
      if (step) setAt((now) => Math.max(0, Math.min(now + step, last)));
    };
    addEventListener("keydown", turn);
    return () => removeEventListener("keydown", turn);
  }, [last]);
  const image = images[at] ?? "";
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div className="flex shrink-0 justify-end p-3">
        <IconTooltipButton label={t("imagePreview.close")} className={control} onClick={onClose}>
          <X className="size-4.5" strokeWidth={1.75} aria-hidden />
        </IconTooltipButton>
      </div>
      <div className="flex min-h-0 flex-1 items-center gap-3 px-3 pb-8">
        <IconTooltipButton
          label={t("imagePreview.previous")}
          className={control}
          disabled={at === 0}
          onClick={() => setAt(at - 1)}
        >
          <ChevronLeft className="size-4.5" strokeWidth={1.75} aria-hidden />
        </IconTooltipButton>
        <Picture key={at} {...(typeof image === "string" ? { src: image } : image)} />
        <IconTooltipButton
          label={t("imagePreview.next")}
          className={control}
          disabled={at >= last}
          onClick={() => setAt(at + 1)}
        >
          <ChevronRight className="size-4.5" strokeWidth={1.75} aria-hidden />
        </IconTooltipButton>
      </div>
    </div>
  );
}

function Picture({ src, fallback }: { src: string; fallback?: string | undefined }) {
  const { t } = useTranslation("chat");
  const [failures, setFailures] = useState(0);
  const address = [src, fallback].filter(Boolean)[failures];
  if (!address) return <p className="flex-1 text-center text-secondary">{t("imagePreview.unavailable")}</p>;
  return (
    <DevicePicture
      src={address}
      fit="contain"
      className="mx-auto max-h-full min-w-0 rounded-control object-contain"
      onError={() => setFailures(failures + 1)}
    />
  );
}
