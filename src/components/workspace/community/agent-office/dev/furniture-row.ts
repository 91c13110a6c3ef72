import type { OfficeSpatialObject } from "../domain/spatial-object.ts";
import { TOWN_FURNITURE_CATALOG } from "../modules/registry.ts";

interface Piece {
  kind: string;
  size: readonly [width: number, depth: number];
  model?: string;
}
const catalogued = (name: string, isModel = false): Piece => {
  const { physicalFootprint: own, visual } = TOWN_FURNITURE_CATALOG.get(`catalog:${name}`)!;
  return {
    kind: visual?.legacyKind ?? name,
    size: [own.width, own.depth],
    ...(isModel && visual?.modelKey ? { model: visual.modelKey } : {}),
  };
};
const doors = [
  "frameless-glass-swing-door",
  "black-aluminum-glass-swing-door",
  "frosted-privacy-glass-door",
  "single-sliding-glass-door",
  "double-meeting-glass-door",
  "wood-fire-acoustic-door",
];
const pieces: readonly Piece[] = [
  { kind: "meeting-table", size: [4.6, 1.8] },
  { kind: "meeting-divider", size: [0.12, 3.4] },
  catalogued("water-cooler"),
  { kind: "gym-treadmill", size: [2.5, 0.9] },
  catalogued("exercise-mat"),
  catalogued("barbell"),
  catalogued("wall-window"),
  catalogued("entry-bench"),
  { kind: "window-nook-bench", size: [1.8, 0.9] },
  ...doors.map((name) => catalogued(name)),
  catalogued("street-light"),
  catalogued("neighbourhood-fence"),
  // As small and as long as somebody may make them.
  { kind: "entry-bench", size: [0.3, 0.8] },
  { kind: "neighbourhood-fence", size: [9, 0.1] },
  { kind: "neighbourhood-fence", size: [0.1, 0.1] },
  { kind: "meeting-table", size: [0.5, 0.5] },
  { kind: "window-nook-bench", size: [0.3, 0.3] },
  catalogued("coffee-table-oval", true),
  catalogued("dining-table-chair-set", true),
  catalogued("dining-table-bench-set", true),
  catalogued("billiards-table", true),
];

const [GAP, LINE, LINE_DEPTH] = [1, 21, 4.6];
/** Each kind of drawn furniture beside the next one, in lines as long as a picture is wide. */
export function furnitureRow(): OfficeSpatialObject[] {
  let [x, line] = [0, 0];
  return pieces.map(({ kind, size: [width, depth], model }, index) => {
    const room = Math.max(width, 0.6) + GAP;
    if (x + room > LINE) [x, line] = [0, line + 1];
    x += room;
    const opening = TOWN_FURNITURE_CATALOG.get(`catalog:${kind}`)?.wallOpening;
    return {
      id: `${index} ${kind}`,
      kind,
      zone: "structure",
      position: [x - room / 2 - LINE / 2, kind === "wall-window" ? 1.64 : 0, line * LINE_DEPTH],
      rotationY: 0,
      scale: [1, 1, 1],
      footprint: { width, depth },
      ...(model ? { model } : {}),
      ...(opening ? { wallOpening: opening } : {}),
    };
  });
}
