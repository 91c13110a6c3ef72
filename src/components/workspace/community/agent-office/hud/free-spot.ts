import { type RefObject, useEffect } from "react";
import type { TownSceneAdapter } from "../infrastructure/scene/adapter.ts";
import type { OfficeWindowBox } from "../windows/position.ts";

/** What a figure needs around its middle, in pixels. Its name stands over it. */
const [ASIDE, ABOVE, BELOW] = [60, 130, 70];

export const OFFICE_LIST = "[data-office-activity-dock]";
/** Where those elements lie that can be seen, as seen from the corner of the office. */
export function boxesIn(area: Element, elements: Iterable<Element>): OfficeWindowBox[] {
  const { left: x, top: y } = area.getBoundingClientRect();
  return [...elements].flatMap((one) => {
    const { left, top, right, bottom } = one.getBoundingClientRect();
    return right > left ? { left: left - x, top: top - y, right: right - x, bottom: bottom - y } : [];
  });
}

/** The place nearest to the middle over which nothing lies. Where everything is covered it is the middle. */
export function freeSpot(width: number, height: number, covers: readonly OfficeWindowBox[]): { x: number; y: number } {
  const middle = { x: width / 2, y: height / 2 };
  // Whoever stands outside of these has room.
  const taken = covers.map(({ left, top, right, bottom }) => ({
    left: left - ASIDE,
    top: top - BELOW,
    right: right + ASIDE,
    bottom: bottom + ABOVE,
  }));
  const across = [middle.x, ...taken.flatMap(({ left, right }) => [left, right])];
  const down = [middle.y, ...taken.flatMap(({ top, bottom }) => [top, bottom])];
  const away = ({ x, y }: { x: number; y: number }) => Math.hypot(x - middle.x, y - middle.y);
  const [nearest] = across
    .flatMap((x) => down.map((y) => ({ x, y })))
    .filter(
      ({ x, y }) =>
        x >= ASIDE &&
        x <= width - ASIDE &&
        y >= ABOVE &&
        y <= height - BELOW &&
        taken.every(({ left, top, right, bottom }) => x <= left || x >= right || y <= top || y >= bottom),
    )
    .toSorted((one, other) => away(one) - away(other));
  return nearest ?? middle;
}

/** Tells the picture where one sees whom one looks at, whichever windows are open. Whoever moves them knows why. */
export function useFreeSpot(layer: RefObject<HTMLElement | null>, scene: TownSceneAdapter | undefined): void {
  useEffect(() => {
    const own = layer.current;
    const area = own?.parentElement;
    if (!scene || !own || !area) return undefined;
    const look = () => {
      const { width, height } = area.getBoundingClientRect();
      const covers = [...boxesIn(area, own.children), ...boxesIn(area, area.querySelectorAll(OFFICE_LIST))];
      if (width > 0) scene.setFreeSpot(freeSpot(width, height, covers));
    };
    let frame = 0;
    // Windows find their places with the next frame.
    const sizes = new ResizeObserver(() => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => (frame = requestAnimationFrame(look)));
    });
    const follow = () => {
      sizes.disconnect();
      for (const one of [area, ...own.children]) sizes.observe(one);
    };
    const windows = new MutationObserver(follow);
    windows.observe(own, { childList: true });
    follow();
    return () => {
      cancelAnimationFrame(frame);
      windows.disconnect();
      sizes.disconnect();
    };
  }, [layer, scene]);
}
