import { type PointerEvent, useCallback, useLayoutEffect, useRef, useState } from "react";
import { storage } from "#src/utils/storage/index.ts";
import { useViewportWidth } from "./use-viewport-width.ts";

/** Between both limits; where they contradict each other, the least width wins. */
const clampWidth = (width: number, least: number, most: number): number =>
  Math.min(Math.max(width, least), Math.max(least, most));

/** Storage that can't be used costs the user a width, never the page. */
function storedWidth(key: string | undefined): number | undefined {
  try {
    const text = key === undefined ? null : storage.getString(key);
    const width = text === null ? Number.NaN : Number(text);
    return Number.isFinite(width) ? width : undefined;
  } catch {
    return undefined;
  }
}

function storeWidth(key: string | undefined, width: number): void {
  if (key !== undefined) storage.keep(key, String(width));
}

type ResizableWidthOptions = {
  /** Where the width outlives this page. */
  storageKey?: string | undefined;
  defaultWidth: number;
  minWidth: number;
  maxWidth?: number | undefined;
  /** Of the window's width. */
  maxFraction?: number | undefined;
  /** The side that the panel is anchored on. */
  side?: "left" | "right" | undefined;
  /** Holds the width on the element of `panelRef`. */
  cssVar: `--${string}`;
};

export type ResizableWidth = {
  width: number;
  isDragging: boolean;
  onPointerDown: (event: PointerEvent<HTMLElement>) => void;
  setWidth: (width: number) => void;
};

/** A panel whose width the user drags. A narrower window narrows it only for as long as that lasts. */
export function useResizableWidth<Panel extends HTMLElement>(options: ResizableWidthOptions) {
  const { storageKey, defaultWidth, minWidth, maxWidth = Infinity, maxFraction = 1, side = "right", cssVar } = options;
  const panelRef = useRef<Panel>(null);
  const [wanted, setWanted] = useState(() => storedWidth(storageKey) ?? defaultWidth);
  const [isDragging, setDragging] = useState(false);
  const most = Math.min(maxWidth, useViewportWidth() * maxFraction);
  const clamp = (width: number) => clampWidth(width, minWidth, most);
  const width = clamp(wanted);
  const draw = useCallback((now: number) => panelRef.current?.style.setProperty(cssVar, `${now}px`), [cssVar]);
  useLayoutEffect(() => draw(width), [draw, width]);

  const setWidth = (next: number) => {
    const within = clamp(next);
    setWanted(within);
    storeWidth(storageKey, within);
  };

  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    const handle = event.currentTarget;
    const from = event.clientX;
    let dragged = width;
    // Each step only moves the style, so that dragging renders nothing.
    const move = ({ clientX }: globalThis.PointerEvent) => {
      dragged = clamp(width + (side === "left" ? clientX - from : from - clientX));
      draw(dragged);
    };
    handle.setPointerCapture(event.pointerId);
    handle.addEventListener("pointermove", move);
    handle.addEventListener(
      "lostpointercapture",
      () => {
        handle.removeEventListener("pointermove", move);
        setDragging(false);
        if (dragged !== width) setWidth(dragged);
      },
      { once: true },
    );
    setDragging(true);
  };

  const resetWidth = () => {
    setWanted(defaultWidth);
    if (storageKey !== undefined) storage.keep(storageKey, undefined);
  };

  return { panelRef, width, isDragging, onPointerDown, setWidth, resetWidth };
}
