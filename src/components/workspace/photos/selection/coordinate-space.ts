export type Point = { x: number; y: number };

/** The container's box, read once, and where a point of the window lies in its scrolled content. */
export function coordinateSpace(container: HTMLElement) {
  const box = container.getBoundingClientRect();
  const scale = (drawn: number, laidOut: number) => (laidOut && drawn ? drawn / laidOut : 1);
  const [x, y] = [scale(box.width, container.offsetWidth), scale(box.height, container.offsetHeight)];
  return {
    box,
    toContent: (point: Point): Point => ({
      x: (point.x - box.left - container.clientLeft * x) / x + container.scrollLeft,
      y: (point.y - box.top - container.clientTop * y) / y + container.scrollTop,
    }),
  };
}
export type CoordinateSpace = ReturnType<typeof coordinateSpace>;
