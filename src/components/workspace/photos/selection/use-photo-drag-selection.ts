import { type DragEvent, type PointerEvent, useEffect, useLayoutEffect, useState } from "react";
import { createPhotoDragSelection, type DragSelectionOptions } from "./drag-selection.ts";

/** Dragging selects in the scrolled grid that gets `containerProps`; the outline of the band gets `marqueeRef`. */
export function usePhotoDragSelection(options: DragSelectionOptions) {
  const [dragging, setDragging] = useState(false);
  const [controller] = useState(() => createPhotoDragSelection(setDragging));
  useLayoutEffect(() => controller.sync(options));
  useEffect(() => controller.listen(), [controller]);
  return {
    dragging,
    marqueeRef: controller.setMarquee,
    containerProps: {
      onPointerDown: (event: PointerEvent<HTMLElement>) => controller.start(event.nativeEvent, event.currentTarget),
      onDragStartCapture: (event: DragEvent) => controller.dragStart(event.nativeEvent),
      onScroll: controller.onScroll,
    },
  };
}
