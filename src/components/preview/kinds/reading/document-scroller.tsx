import { type ReactNode, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import type { KindInputs } from "../kind-inputs.ts";
import { useReadingPosition } from "../use-reading-position.ts";

type DocumentScrollerProps = {
  file: KindInputs;
  className?: string;
  /** The element that scrolls, once it is there, kept by who draws this. */
  scroller: HTMLElement | null;
  onScroller: (scroller: HTMLElement | null) => void;
  children: ReactNode;
};

/** Scrolls through a document, and brings the reader back to where they were. */
export function DocumentScroller({ file, className, scroller, onScroller, children }: DocumentScrollerProps) {
  const [content, setContent] = useState<HTMLElement | null>(null);
  useReadingPosition(file, scroller, content);
  return (
    <div
      ref={onScroller}
      // Without a place in the tab order, the keyboard couldn't scroll here.
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
      tabIndex={0}
      className={cn("h-full overflow-auto -outline-offset-3", className)}
    >
      <div ref={setContent}>{children}</div>
    </div>
  );
}
