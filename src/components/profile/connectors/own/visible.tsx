import { cn } from "#src/components/ui/class-names.ts";
import { visibleParts } from "./visible-text.ts";

/** A text that somebody else has written, whole, with signs for what nobody would see. */
export const Visible = ({ text, strong = false }: { text: string; strong?: boolean }) => (
  <span dir="ltr" className={cn(strong && "font-semibold")}>
    {visibleParts(text).map((part, at) =>
      "text" in part ? (
        <bdi key={at}>{part.text}</bdi>
      ) : (
        <span key={at} className="mx-0.5 rounded-chip border border-line-strong px-1 text-caption text-secondary">
          {part.sign}
        </span>
      ),
    )}
  </span>
);
