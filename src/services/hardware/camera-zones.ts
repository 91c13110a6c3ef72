import { isRecord } from "#shared/readers.ts";

/** How near two places of a picture may lie and still count as one. */
const EPSILON = 1e-6;
const FEWEST = 3;
const MOST = 16;

/** A place in a picture, from its top left corner: 0 to 1 in both directions. */
export type ZonePoint = { x: number; y: number };
type Size = { width: number; height: number };
export type ZoneCalibration = { source_revision: number; polygon: readonly ZonePoint[]; reference_image: string };

/** Where a picture lies that is shown whole in a box. */
export function cameraContentRect(picture: Size, box: Size): (ZonePoint & Size) | undefined {
  if ([picture.width, picture.height, box.width, box.height].some((side) => !(Number.isFinite(side) && side > 0)))
    return undefined;
  const scale = Math.min(box.width / picture.width, box.height / picture.height);
  const [width, height] = [picture.width * scale, picture.height * scale];
  return { x: (box.width - width) / 2, y: (box.height - height) / 2, width, height };
}

const isInside = (value: number) => value >= 0 && value <= 1;

/** A press beside the picture is no place in it. */
export function cameraZonePointFromPress(press: ZonePoint, picture: Size, box: Size): ZonePoint | undefined {
  const rect = cameraContentRect(picture, box);
  if (!rect || !Number.isFinite(press.x) || !Number.isFinite(press.y)) return undefined;
  const point = { x: (press.x - rect.x) / rect.width, y: (press.y - rect.y) / rect.height };
  return isInside(point.x) && isInside(point.y) ? point : undefined;
}

const cross = (a: ZonePoint, b: ZonePoint, c: ZonePoint): number =>
  (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);

const lies = (at: number, one: number, other: number) =>
  at >= Math.min(one, other) - EPSILON && at <= Math.max(one, other) + EPSILON;
const isOn = (p: ZonePoint, a: ZonePoint, b: ZonePoint): boolean =>
  Math.abs(cross(a, b, p)) <= EPSILON && lies(p.x, a.x, b.x) && lies(p.y, a.y, b.y);

function meet(a: ZonePoint, b: ZonePoint, c: ZonePoint, d: ZonePoint): boolean {
  if (isOn(a, c, d) || isOn(b, c, d) || isOn(c, a, b) || isOn(d, a, b)) return true;
  return cross(a, b, c) * cross(a, b, d) < 0 && cross(c, d, a) * cross(c, d, b) < 0;
}

/** Whether the lines enclose one part of the picture and never meet on their way. */
export function cameraZonePolygonValid(points: readonly ZonePoint[]): boolean {
  const count = points.length;
  if (count < FEWEST || count > MOST || !points.every(({ x, y }) => isInside(x) && isInside(y))) return false;
  const at = (index: number) => points[index % count] as ZonePoint;
  let area = 0;
  for (let i = 0; i < count; i++) {
    const [a, b, c] = [at(i), at(i + 1), at(i + 2)];
    if (Math.abs(a.x - b.x) <= EPSILON && Math.abs(a.y - b.y) <= EPSILON) return false;
    const turnsBack = (b.x - a.x) * (c.x - b.x) + (b.y - a.y) * (c.y - b.y) < 0;
    if (Math.abs(cross(a, b, c)) <= EPSILON && turnsBack) return false;
    area += a.x * b.y - a.y * b.x;
    for (let j = i + 2; j < count; j++) if (!(i === 0 && j === count - 1) && meet(a, b, at(j), at(j + 1))) return false;
  }
  return Math.abs(area) > EPSILON;
}

/** Whether the device has kept the very zone that was sent. */
export function cameraZoneCalibrationMatches(sent: ZoneCalibration | undefined, kept: unknown): boolean {
  if (!sent) return kept === undefined || kept === null;
  if (!isRecord(kept) || kept["source_revision"] !== sent.source_revision) return false;
  const { reference_path: path, polygon } = kept;
  return (
    typeof path === "string" &&
    path.trim() !== "" &&
    Array.isArray(polygon) &&
    polygon.length === sent.polygon.length &&
    polygon.every((point, at) => {
      const own = sent.polygon[at];
      return isRecord(point) && point["x"] === own?.x && point["y"] === own?.y;
    })
  );
}
