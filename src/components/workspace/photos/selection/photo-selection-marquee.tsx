import type { Ref } from "react";

/** The band that is drawn over blank space. It lies in the scrolled content and moves with it. */
export const PhotoSelectionMarquee = ({ elementRef }: { elementRef: Ref<HTMLDivElement> }) => (
  <div
    ref={elementRef}
    hidden
    aria-hidden
    className="pointer-events-none absolute top-(--photo-selection-top) left-(--photo-selection-left) z-10 h-(--photo-selection-height) w-(--photo-selection-width) border border-accent bg-accent/15"
  />
);
