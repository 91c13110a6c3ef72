export type Size = { width: number; height: number };
export type Point = { x: number; y: number };

const [LEAST_SCALE, MOST_SCALE] = [1, 20];
export const clampPhotoScale = (scale: number): number => Math.min(MOST_SCALE, Math.max(LEAST_SCALE, scale));

const isReal = ({ width, height }: Size): boolean =>
  Number.isFinite(width) && Number.isFinite(height) && width > 0 && height > 0;
const times = ({ width, height }: Size, factor: number): Size => ({ width: width * factor, height: height * factor });

/** How large a picture is drawn, turned and zoomed, and its small map. All in pixels; what is visible in parts of one. */
export function photoPreviewGeometry(natural: Size | undefined, viewport: Size, rotation: number, scale: number) {
  if (!natural || !isReal(natural) || !isReal(viewport)) return undefined;
  const turned = rotation % 180 === 0 ? natural : { width: natural.height, height: natural.width };
  const fit = Math.min(viewport.width / turned.width, viewport.height / turned.height);
  const { width, height } = times(turned, fit * scale);
  const room = { width: Math.min(180, viewport.width - 80), height: Math.min(120, viewport.height - 80) };
  const small = Math.max(0, Math.min(room.width / turned.width, room.height / turned.height));
  const map = times(turned, small);
  const image = times(natural, small);
  return {
    fitted: times(natural, fit),
    width,
    height,
    visibleWidth: Math.min(1, viewport.width / width),
    visibleHeight: Math.min(1, viewport.height / height),
    navigator: { width: map.width, height: map.height, imageWidth: image.width, imageHeight: image.height },
  };
}

/** A zoomed picture never leaves the view: its edge stays at the view's edge, or it lies in the middle. */
export function clampPan({ x, y }: Point, { width, height }: Size, viewport: Size): Point {
  const most = { x: Math.max(0, (width - viewport.width) / 2), y: Math.max(0, (height - viewport.height) / 2) };
  return { x: Math.min(most.x, Math.max(-most.x, x)), y: Math.min(most.y, Math.max(-most.y, y)) };
}

export type Box = readonly [x1: number, y1: number, x2: number, y2: number];

const isBox = ([x1, y1, x2, y2]: Box): boolean =>
  [x1, y1, x2, y2].every((edge) => edge >= 0 && edge <= 1) && x2 > x1 && y2 > y1;
export const validPersonBoxes = (boxes: readonly Box[] = []): Box[] => boxes.filter(isBox);

/** How far a picture is zoomed and moved so that its people fill the view. */
export function personFocusLayout(boxes: readonly Box[] | undefined, natural: Size | undefined, container: Size) {
  const valid = validPersonBoxes(boxes);
  if (!natural || !valid.length || !isReal(natural) || !isReal(container)) return undefined;
  const fit = Math.min(container.width / natural.width, container.height / natural.height);
  const { width, height } = times(natural, fit);
  const edge = { left: (container.width - width) / 2, top: (container.height - height) / 2 };
  const rects = valid.map(([x1, y1, x2, y2]) => ({
    left: edge.left + x1 * width,
    top: edge.top + y1 * height,
    width: (x2 - x1) * width,
    height: (y2 - y1) * height,
  }));
  const left = Math.min(...rects.map((rect) => rect.left));
  const top = Math.min(...rects.map((rect) => rect.top));
  const right = Math.max(...rects.map((rect) => rect.left + rect.width));
  const bottom = Math.max(...rects.map((rect) => rect.top + rect.height));
  const scale = clampPhotoScale(
    Math.min(container.width / (1.8 * (right - left)), container.height / (1.8 * (bottom - top))),
  );
  const middle = { x: container.width / 2 - (left + right) / 2, y: container.height / 2 - (top + bottom) / 2 };
  const moved = clampPan({ x: middle.x * scale, y: middle.y * scale }, times({ width, height }, scale), container);
  return { scale, ...moved, rects };
}
