import { useState } from "react";
import { ViewerOverlay } from "#src/components/ui/viewer-overlay.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { isRenderableInboundImage } from "#src/utils/inbound-media.ts";

/** Pictures that came along with a message. Nothing is fetched for them. */
export function MessageInboundMedia({ media, align }: { media: readonly string[]; align: "left" | "right" }) {
  const { t } = useTranslation("chat");
  const [shown, show] = useState<number>();
  const pictures = media.filter(isRenderableInboundImage);
  if (pictures.length === 0) return null;
  const nameOf = (at: number) => t("inboundImage", { index: at + 1 });
  return (
    <div className={cn("flex flex-wrap gap-2", align === "right" && "justify-end")}>
      {pictures.map((picture, at) => (
        <button key={`${at} ${picture.length}`} type="button" className="cursor-zoom-in" onClick={() => show(at)}>
          <img src={picture.trim()} alt={nameOf(at)} className="size-32 rounded-card border border-line object-cover" />
        </button>
      ))}
      {shown !== undefined && (
        <ViewerOverlay open onClose={() => show(undefined)} ariaLabel={nameOf(shown)}>
          <button
            type="button"
            className="grid size-full cursor-zoom-out place-items-center p-8"
            onClick={() => show(undefined)}
          >
            <img src={pictures[shown]?.trim()} alt={nameOf(shown)} className="max-h-full max-w-full" />
          </button>
        </ViewerOverlay>
      )}
    </div>
  );
}
