import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useReducedMotion } from "#src/utils/reduced-motion.ts";
import { SoftRevealText } from "../../chat-content/markdown/soft-reveal.tsx";
import { promote, receive } from "./thinking-playback.ts";
import { useInSight } from "./use-in-sight.ts";

type ThinkingSnippetTickerProps = {
  snippet: string;
  /** Names the line that the snippet belongs to. */
  contentKey?: string;
  /** The whole thought. */
  sourceText?: string | undefined;
  className?: string;
  softReveal?: { scope: string; active: boolean } | undefined;
};

/** What an agent thinks, line by line, in one line. */
export function ThinkingSnippetTicker({
  snippet,
  contentKey = "0",
  sourceText,
  className,
  softReveal: { scope, active } = { scope: "", active: false },
}: ThinkingSnippetTickerProps) {
  const viewport = useRef<HTMLDivElement>(null);
  const reduced = useReducedMotion();
  const plays = useInSight(viewport, active) && !reduced;
  const advance = (current?: ReturnType<typeof receive>) =>
    receive(current, { key: contentKey, text: snippet }, scope, sourceText, String(plays), plays, performance.now());
  const [playback, setPlayback] = useState(() => advance());
  const current = advance(playback);
  if (current !== playback) setPlayback(current);

  const { deadline, displayed } = current;
  useEffect(() => {
    if (deadline === undefined) return undefined;
    const next = () => setPlayback((held) => (held.deadline === deadline ? promote(held, performance.now()) : held));
    const timer = setTimeout(next, Math.max(0, deadline - performance.now()));
    return () => clearTimeout(timer);
  }, [deadline]);

  // A line that is longer than its place shows its end, where the new words are.
  useLayoutEffect(() => {
    const line = viewport.current;
    if (line) line.scrollLeft = line.scrollWidth;
  });

  return (
    <div
      ref={viewport}
      aria-live="off"
      title={snippet}
      data-testid="thinking-snippet-viewport"
      data-thinking-summary-mask="none"
      className={cn(
        "chat-thinking-summary h-4 min-w-0 flex-1 overflow-hidden text-caption whitespace-nowrap",
        className,
      )}
    >
      <span key={displayed.key} className={cn("inline-block", plays && "chat-thinking-line")}>
        <SoftRevealText
          className="chat-soft-reveal-thinking"
          text={displayed.text}
          scope={JSON.stringify([scope, displayed.key])}
          structure=""
          active={plays}
        />
      </span>
    </div>
  );
}
