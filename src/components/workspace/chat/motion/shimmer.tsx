import { type ComponentProps, useEffect, useImperativeHandle, useRef } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useInSight } from "./use-in-sight.ts";

type ChatShimmerTextProps = ComponentProps<"span"> & {
  active: boolean;
  /** Hears how wide the text shows, when that changes. */
  onWidthChange?: ((width: number) => void) | undefined;
};

/** One line of text, with a light passing over it while it is active and can be seen. */
export function ChatShimmerText({ active, onWidthChange, className, ref, children, ...props }: ChatShimmerTextProps) {
  const element = useRef<HTMLSpanElement>(null);
  useImperativeHandle(ref, () => element.current!);
  const paints = useInSight(element, active);
  const widthChanged = useRef(onWidthChange);
  useEffect(() => {
    widthChanged.current = onWidthChange;
  });

  useEffect(() => {
    const text = element.current;
    if (!paints || !text) return undefined;
    let [full, visible] = [0, 0];
    const measure = () => {
      const width = text.scrollWidth || text.getBoundingClientRect().width;
      if (width > 0 && width !== full) text.style.setProperty("--chat-shimmer-width", `${(full = width)}px`);
      const shown = text.clientWidth;
      if (shown <= 0 || shown === visible) return;
      text.style.setProperty("--chat-shimmer-shown", `${(visible = shown)}px`);
      widthChanged.current?.(shown);
    };
    measure();
    const sizes = typeof ResizeObserver === "undefined" ? undefined : new ResizeObserver(measure);
    sizes?.observe(text);
    document.fonts?.addEventListener("loadingdone", measure);
    return () => {
      sizes?.disconnect();
      document.fonts?.removeEventListener("loadingdone", measure);
    };
  }, [paints]);

  return (
    <span
      ref={element}
      title={typeof children === "string" ? children : undefined}
      className={cn("inline-block max-w-full truncate align-bottom", paints && "chat-tool-shimmer", className)}
      {...props}
    >
      {children}
      {paints && (
        <span aria-hidden className="chat-shimmer-light">
          <span>{children}</span>
        </span>
      )}
    </span>
  );
}
