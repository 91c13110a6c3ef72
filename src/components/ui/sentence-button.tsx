import type { KeyboardEvent, MouseEvent, ReactNode } from "react";

/**
 * A button within a sentence. Browsers lay out a real one as a block, after which a Chinese line can begin with the full
 * stop.
 */
export function SentenceButton({ onPress, children }: { onPress: () => void; children?: ReactNode }) {
  const press = (event: MouseEvent | KeyboardEvent) => {
    // Inside a label it must not tick the box as well.
    event.preventDefault();
    onPress();
  };
  return (
    <span
      role="button"
      tabIndex={0}
      className="cursor-pointer rounded-chip text-primary underline decoration-line-strong underline-offset-3 hover:decoration-current"
      onClick={press}
      onKeyDown={(event) => {
        if ((event.key === "Enter" || event.key === " ") && !event.repeat) press(event);
      }}
    >
      {children}
    </span>
  );
}
