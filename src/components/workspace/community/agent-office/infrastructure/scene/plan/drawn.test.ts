import { expect, test } from "vitest";
import type { OfficeSpatialObject } from "../../../domain/spatial-object.ts";
import { drawnSolids } from "./drawn.ts";
import { SolidBuilder } from "./solids.ts";

type Measures = [width: number, height: number, depth: number];
/** How far a piece reaches to both sides, up, and to both ends. */
function measured(kind: string, width: number, depth: number, more: Partial<OfficeSpatialObject> = {}): Measures {
  const builder = new SolidBuilder();
  const place = { position: [0, 0, 0], rotationY: 0, scale: [1, 1, 1] } as const;
  const object = { id: kind, kind, ...place, footprint: { width, depth }, ...more } as unknown as OfficeSpatialObject;
  builder.add(drawnSolids(object), { x: 0, y: 0, z: 0 });
  const { positions } = builder.mesh;
  const span = (axis: number) => {
    const all = positions.filter((_, index) => index % 3 === axis);
    return Number((Math.max(...all) - Math.min(...all)).toFixed(2));
  };
  return [span(0), span(1), span(2)];
}

test("what is built of boxes has its size, and keeps a least one", () => {
  const table: [kind: string, width: number, depth: number, expected: Measures][] = [
    ["meeting-table", 4.6, 1.8, [4.6, 0.76, 1.8]],
    ["meeting-table", 0.3, 0.3, [0.46, 0.76, 0.46]],
    ["entry-bench", 2.3, 0.8, [2.3, 0.91, 0.71]],
    ["entry-bench", 0.3, 0.8, [0.64, 0.91, 0.71]],
    ["neighbourhood-fence", 12, 0.1, [12.07, 0.8, 0.04]],
    ["neighbourhood-fence", 0.05, 0.1, [0.27, 0.8, 0.04]],
    ["meeting-divider", 0.12, 3.4, [0.04, 1.45, 3.47]],
    ["street-light", 0.22, 0.22, [0.36, 3.16, 0.35]],
  ];
  for (const [kind, width, depth, expected] of table)
    expect([kind, width, measured(kind, width, depth)]).toEqual([kind, width, expected]);
});

test("each door stands open beside its opening, and leaves it free", () => {
  const opening = { width: 1, height: 2.3 };
  for (const [kind, wide] of [
    ["frameless-glass-swing-door", 1],
    ["black-aluminum-glass-swing-door", 1],
    ["frosted-privacy-glass-door", 1],
    ["wood-fire-acoustic-door", 1],
    ["single-sliding-glass-door", 1.2],
    ["double-meeting-glass-door", 2],
  ] as const) {
    const [, height, depth] = measured(kind, wide, 0.16, { wallOpening: { ...opening, width: wide } });
    const isSliding = kind.includes("sliding");
    expect([kind, height > 2.3 && height < 2.5, isSliding ? depth < 0.25 : depth > 0.7]).toEqual([kind, true, true]);
    // In the middle of the way nothing stands at the height of a chest.
    const blocking = drawnSolids({
      kind,
      wallOpening: { ...opening, width: wide },
      position: [0, 0, 0],
    } as unknown as OfficeSpatialObject).filter(
      ({ at: [x, y, z], size: [w, h, d], turn = 0 }) =>
        Math.abs(x) < (w * Math.abs(Math.cos(turn)) + d * Math.abs(Math.sin(turn))) / 2 + 0.25 &&
        Math.abs(y - 1.2) < h / 2 &&
        Math.abs(z) < 0.9,
    );
    expect([kind, blocking]).toEqual([kind, []]);
  }
});
