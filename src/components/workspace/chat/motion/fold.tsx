import { type ReactNode, type RefObject, useId, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { cn } from "#src/components/ui/class-names.ts";
import { useReducedMotion } from "#src/utils/reduced-motion.ts";
import { transitionFoldHeight } from "./fold-transition.ts";

type FoldPresenceProps = {
  open: boolean;
  /** Mounts the content although the fold is closed. */
  present?: boolean;
  level?: string;
  children: ReactNode;
  className?: string;
  testId?: string;
  /** Opens before the user's eyes instead of being open. */
  animateOnMount?: boolean;
  id?: string;
  /** Takes the focus when the fold closes over it. */
  returnFocusRef?: RefObject<HTMLElement | null>;
  onOpened?: () => void;
  onClosed?: () => void;
};

/** Content that unfolds and folds. It stays mounted until it is closed, and then it leaves the page. */
export function FoldPresence({
  open,
  present = open,
  level,
  children,
  className,
  testId,
  animateOnMount = false,
  id,
  returnFocusRef,
  onOpened,
  onClosed,
}: FoldPresenceProps) {
  const ownId = useId();
  const reduced = useReducedMotion();
  const [isPresent, setPresent] = useState(present);
  const element = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const told = useRef({ onOpened, onClosed });
  /** What the next element that stands for the fold begins as. */
  const firstPhase = useRef(animateOnMount || !present ? "closed" : "open");
  const isSettled = useRef(open ? !animateOnMount : !present);

  useLayoutEffect(() => {
    told.current = { onOpened, onClosed };
  });
  useLayoutEffect(() => {
    if (element.current && !element.current.dataset["foldPhase"]) {
      element.current.dataset["foldPhase"] = firstPhase.current;
      firstPhase.current = "closed";
    }
  });

  useLayoutEffect(() => {
    if (!open && element.current?.contains(document.activeElement))
      returnFocusRef?.current?.focus({ preventScroll: true });
    if (isSettled.current) {
      isSettled.current = false;
      return undefined;
    }
    let cancel: (() => void) | undefined;
    let isWanted = true;
    queueMicrotask(() => {
      if (!isWanted) return;
      flushSync(() => setPresent(true));
      if (!element.current || !content.current) return;
      cancel = transitionFoldHeight(element.current, content.current, open, reduced, () => {
        setPresent(open);
        (open ? told.current.onOpened : told.current.onClosed)?.();
      });
    });
    return () => {
      isWanted = false;
      cancel?.();
    };
  }, [open, reduced, returnFocusRef]);

  if (!isPresent) return null;
  return (
    <div
      ref={element}
      id={id ?? `chat-fold-${ownId}`}
      className={cn("chat-fold-presence", className)}
      data-fold-level={level}
      data-testid={testId}
      inert={!open}
    >
      <div ref={content} className="chat-fold-content">
        {children}
      </div>
    </div>
  );
}
