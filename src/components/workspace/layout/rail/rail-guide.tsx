import { useRef } from "react";
import { createPortal } from "react-dom";
import { Button } from "#src/components/ui/button.tsx";
import { usePlacement } from "#src/components/ui/menu/use-placement.ts";
import { getOverlayRoot } from "#src/components/ui/overlay/overlay-root.ts";
import { useOverlayZIndex } from "#src/components/ui/overlay/use-overlay-z-index.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import { type GuideDestination, useShortcutDestinationGuideStore } from "#src/stores/destination-guides/index.ts";

type RailGuideProps = { destination: GuideDestination; anchor: () => Element | null };

/** Points once to where something went that the user has begun elsewhere. It never stops the work. */
export function RailGuide({ destination, anchor }: RailGuideProps) {
  const { t } = useTranslation("chat");
  const bubble = useRef<HTMLDivElement>(null);
  const z = useOverlayZIndex(true, undefined, "nonmodal", { keyboardOwner: false });
  const dismissGuide = useShortcutDestinationGuideStore((state) => state.dismissGuide);
  usePlacement(bubble, z !== undefined, {
    anchor,
    placement: "rightStart",
    sideOffset: 10,
    autoFlip: false,
    container: null,
    trackAnchor: true,
  });
  if (z === undefined) return null;
  return createPortal(
    <div
      ref={bubble}
      role="status"
      data-rail-guide={destination}
      className="motion-pop fixed flex w-64 flex-col items-start gap-3 rounded-card bg-elevated p-4 text-small text-primary shadow-float"
      style={{ zIndex: z }}
    >
      <span aria-hidden className="absolute top-3 -left-1 size-2.5 rotate-45 bg-elevated" />
      <p>{t(`guide.${destination}`)}</p>
      <Button size="sm" variant="outline" onClick={() => dismissGuide(destination)}>
        {t("guide.ok")}
      </Button>
    </div>,
    getOverlayRoot(),
  );
}
