import { join, type Mesh } from "../kit/mesh.ts";
import { clamp, cross, dot, mix, times, unit, type Vec } from "../kit/vector.ts";
import { surfaceOf } from "../palette.ts";
import type { Part } from "../kit/write.ts";

export interface View {
  width: number;
  height: number;
  /** Where the camera stands, seen from what it looks at. The office's own is the default. */
  from?: Vec;
  target?: Vec;
  /** Metres from the lower to the upper edge; what isn't given is chosen so that everything is seen. */
  span?: number;
  /** Red, green and blue of a wall behind; without it the picture is see-through. */
  background?: Vec;
  /** Where the ground lies that shadows fall on. */
  ground?: number;
}
export interface Picture {
  width: number;
  height: number;
  data: Uint8ClampedArray;
}

const sun = unit([-13, 13, 9]);
const fine = 3;

/** An axis cross that looks along `from`: right, up and towards the viewer. */
function eye(from: Vec): [Vec, Vec, Vec] {
  const back = unit(from);
  const right = unit(cross([0, 1, 0], back));
  return [right, cross(back, right), back];
}

/** Calls `visit` for each pixel of each triangle with the shares of its corners and its nearness. */
function raster(
  corners: Vec[],
  triangles: Mesh["triangles"],
  width: number,
  height: number,
  visit: (pixel: number, near: number, a: number, b: number, c: number, triangle: number) => void,
) {
  for (const [index, [ia, ib, ic]] of triangles.entries()) {
    const [a, b, c] = [corners[ia]!, corners[ib]!, corners[ic]!];
    const area = (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]);
    if (Math.abs(area) < 1e-9) continue;
    const [left, right] = [Math.max(0, Math.ceil(Math.min(a[0], b[0], c[0]) - 0.5)), Math.min(width - 1, Math.floor(Math.max(a[0], b[0], c[0]) - 0.5))];
    const [low, high] = [Math.max(0, Math.ceil(Math.min(a[1], b[1], c[1]) - 0.5)), Math.min(height - 1, Math.floor(Math.max(a[1], b[1], c[1]) - 0.5))];
    for (let y = low; y <= high; y++)
      for (let x = left; x <= right; x++) {
        const [px, py] = [x + 0.5, y + 0.5];
        const first = ((b[0] - px) * (c[1] - py) - (b[1] - py) * (c[0] - px)) / area;
        const second = ((c[0] - px) * (a[1] - py) - (c[1] - py) * (a[0] - px)) / area;
        const third = 1 - first - second;
        if (first < 0 || second < 0 || third < 0) continue;
        visit(y * width + x, first * a[2] + second * b[2] + third * c[2], first, second, third, index);
      }
  }
}

const encode = (value: number) => (value <= 0.0031308 ? value * 12.92 : 1.055 * value ** (1 / 2.4) - 0.055) * 255;

/** Draws things as the office shows them, without its engine: the same picture on every computer. */
export function draw(parts: readonly Part[], view: View): Picture {
  const { width, height, from = [13.6, 24.8, 28.3] } = view;
  const whole = join(...parts.map(({ mesh }) => mesh));
  const albedo: Vec[] = parts.flatMap(({ paint, mesh }) => {
    const { colour } = surfaceOf(paint);
    return mesh.tints.map((tint) => tint.map((value, axis) => value * colour[axis]!) as Vec);
  });
  const isShining = parts.flatMap(({ paint, mesh }) => mesh.points.map(() => paint.startsWith("light")));
  const isThin = parts.flatMap(({ paint, mesh }) => mesh.points.map(() => paint.startsWith("green")));

  const axes = eye(from);
  const seen = whole.points.map((point) => axes.map((axis) => dot(point, axis)) as Vec);
  const reach = (axis: number) => seen.reduce<[number, number]>(([low, high], point) => [Math.min(low, point[axis]!), Math.max(high, point[axis]!)], [Infinity, -Infinity]);
  const [[left, right], [low, high]] = [reach(0), reach(1)];
  const middle = view.target ? (axes.map((axis) => dot(view.target!, axis)) as Vec) : ([(left + right) / 2, (low + high) / 2, 0] as Vec);
  const span = view.span ?? Math.max(high - low, ((right - left) * height) / width) * 1.08;
  const scale = (height * fine) / span;
  const [wide, tall] = [width * fine, height * fine];
  const placed = seen.map(([x, y, z]): Vec => [(x - middle[0]) * scale + wide / 2, tall / 2 - (y - middle[1]) * scale, z]);

  // What the sun sees first.
  const size = 1400;
  const fromSun = eye(sun);
  const lit = whole.points.map((point) => fromSun.map((axis) => dot(point, axis)) as Vec);
  const edge = (pick: (...all: number[]) => number, axis: number) => lit.reduce((far, point) => pick(far, point[axis]!), lit[0]![axis]!);
  const [sunLeft, sunLow] = [edge(Math.min, 0), edge(Math.min, 1)];
  const sunScale = (size - 4) / Math.max(edge(Math.max, 0) - sunLeft, edge(Math.max, 1) - sunLow, 0.01);
  const onMap = ([x, y, z]: Vec): Vec => [(x - sunLeft) * sunScale + 2, (y - sunLow) * sunScale + 2, z];
  const nearest = new Float32Array(size * size).fill(-Infinity);
  raster(lit.map(onMap), whole.triangles, size, size, (pixel, near) => {
    if (near > nearest[pixel]!) nearest[pixel] = near;
  });
  const inSun = (point: Vec, normal: Vec) => {
    const [x, y, z] = onMap(fromSun.map((axis) => dot([point[0] + normal[0] * 0.012, point[1] + normal[1] * 0.012, point[2] + normal[2] * 0.012], axis)) as Vec);
    let open = 0;
    for (const [dx, dy] of [[-0.7, -0.7], [0.7, -0.7], [-0.7, 0.7], [0.7, 0.7]] as const) {
      const [px, py] = [Math.floor(x + dx), Math.floor(y + dy)];
      open += Number(px < 0 || py < 0 || px >= size || py >= size || nearest[py * size + px]! <= z + 0.015);
    }
    return open / 4;
  };

  const depth = new Float32Array(wide * tall).fill(-Infinity);
  const triangleAt = new Int32Array(wide * tall).fill(-1);
  const shares = new Float32Array(wide * tall * 3);
  raster(placed, whole.triangles, wide, tall, (pixel, near, a, b, c, triangle) => {
    if (near <= depth[pixel]!) return;
    depth[pixel] = near;
    triangleAt[pixel] = triangle;
    shares.set([a, b, c], pixel * 3);
  });

  const background = view.background;
  const groundPoint = (x: number, y: number): Vec => {
    // The point on the ground that is seen through this pixel.
    const [u, v] = [(x + 0.5 - wide / 2) / scale + middle[0], (tall / 2 - y - 0.5) / scale + middle[1]];
    const flat = [0, 1, 2].map((axis) => axes[0][axis]! * u + axes[1][axis]! * v) as Vec;
    const back = ((view.ground ?? 0) - flat[1]) / axes[2][1];
    return [0, 1, 2].map((axis) => flat[axis]! + axes[2][axis]! * back) as Vec;
  };
  const data = new Uint8ClampedArray(width * height * 4);
  for (let pixel = 0; pixel < width * height; pixel++) {
    const sum = [0, 0, 0, 0];
    for (let part = 0; part < fine * fine; part++) {
      const [x, y] = [(pixel % width) * fine + (part % fine), Math.floor(pixel / width) * fine + Math.floor(part / fine)];
      const at = y * wide + x;
      const triangle = triangleAt[at]!;
      if (triangle < 0) {
        if (!background) continue;
        const dark = view.ground === undefined ? 1 : mix(0.82, 1, inSun(groundPoint(x, y), [0, 1, 0]));
        for (const axis of [0, 1, 2]) sum[axis]! += background[axis]! * dark;
        sum[3]! += 1;
        continue;
      }
      const corners = whole.triangles[triangle]!;
      const own = (all: readonly Vec[]) => [0, 1, 2].map((axis) => corners.reduce((total, corner, index) => total + all[corner]![axis]! * shares[at * 3 + index]!, 0)) as Vec;
      const colour = own(albedo);
      if (isShining[corners[0]]) {
        for (const axis of [0, 1, 2]) sum[axis]! += Math.min(1, colour[axis]! * 1.02);
        sum[3]! += 1;
        continue;
      }
      let normal = unit(own(whole.normals));
      if (isThin[corners[0]] && dot(normal, axes[2]) < 0) normal = times(normal, -1);
      const facing = Math.max(0, dot(normal, sun));
      const direct = facing ? facing * inSun(own(whole.points), normal) : 0;
      const sky = 0.5 + normal[1] * 0.5;
      const side = clamp(dot(normal, unit([8, 5, 12])));
      const rim = 1 - clamp(dot(normal, axes[2]));
      const inked = clamp((rim - 0.8) / 0.2) ** 2 * 0.2;
      const light: Vec = [0.3 + sky * 0.26 + side * 0.15 + direct * 0.72, 0.3 + sky * 0.28 + side * 0.15 + direct * 0.69, 0.31 + sky * 0.3 + side * 0.15 + direct * 0.61];
      for (const axis of [0, 1, 2]) sum[axis]! += mix(Math.min(1, colour[axis]! * light[axis]!), [0.033, 0.063, 0.074][axis]!, inked);
      sum[3]! += 1;
    }
    const open = sum[3]!;
    if (!open) continue;
    for (const axis of [0, 1, 2]) data[pixel * 4 + axis] = encode(sum[axis]! / open);
    data[pixel * 4 + 3] = (open / fine / fine) * 255;
  }
  return { width, height, data };
}
