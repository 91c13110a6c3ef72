import { type ReactNode, useRef, useState } from "react";
import { Button } from "./button.tsx";
import { Tooltip, TooltipContent, TooltipTrigger } from "./tooltip.tsx";

type ExplanationProps = {
  /** The name of the sign. */
  label: string;
  text: ReactNode;
  className?: string | undefined;
  children: ReactNode;
};

/** A sign that explains something to whoever points at it. A press keeps the words open, for fingers and for readers. */
export function Explanation({ label, text, className, children }: ExplanationProps) {
  const [isPointedAt, setPointedAt] = useState(false);
  const [isPinned, setPinned] = useState(false);
  const sign = useRef<HTMLButtonElement>(null);
  const unpin = () => setPinned(false);
  return (
    <Tooltip open={isPointedAt || isPinned} onOpenChange={setPointedAt}>
      <TooltipTrigger asChild>
        <Button
          ref={sign}
          variant="ghost"
          size="icon-sm"
          className={className}
          aria-label={label}
          onBlur={unpin}
          onClick={(event) => {
            event.preventDefault();
            setPointedAt(false);
            setPinned(!isPinned);
          }}
        >
          {children}
        </Button>
      </TooltipTrigger>
      <TooltipContent
        side="top"
        onEscapeKeyDown={unpin}
        onPointerDownOutside={({ target }) => {
          // Its own press comes right after this.
          if (!sign.current?.contains(target as Node)) unpin();
        }}
      >
        {text}
      </TooltipContent>
    </Tooltip>
  );
}
