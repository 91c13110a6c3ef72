import { join, move, pair, repeat, turn, type Mesh } from "../kit/mesh.ts";
import { box, lathe, tube } from "../kit/shapes.ts";
import { dyed, part } from "../kit/thing.ts";
import type { Vec } from "../kit/vector.ts";
import type { Part } from "../kit/write.ts";
import type { Colour } from "../palette.ts";
import { disc, roll } from "../things/pieces.ts";

/** What a picture shows: models by their files, with their places, and what only the scene draws. */
export interface Picture {
  models?: { file: string; at?: Vec; turned?: number }[];
  drawn?: () => Part[];
  /** Where the camera stands; the office's own is the default. */
  from?: Vec;
  format?: "webp";
}

/** From the front and a little above, for what hangs on a wall. */
const facing: Vec = [9, 9, 30];
const one = (file: string, more: Partial<Picture> = {}): Picture => ({ models: [{ file }], ...more });
const furniture = (name: string, more?: Partial<Picture>) => one(`furniture/${name}`, more);
const reference = (name: string, more?: Partial<Picture>) => one(`furniture/reference/${name}`, more);
const exterior = (name: string) => one(`exterior/${name}`);

interface Door {
  leaf: Part["paint"];
  frame: Colour;
  panes?: [x: number, y: number, wide: number, tall: number][];
  wide?: number;
  leaves?: number;
}
const door = ({ leaf, frame, panes = [], wide = 1, leaves = 1 }: Door): Picture => ({
  from: facing,
  drawn: () => {
    const whole = wide * leaves;
    const each = (make: (x: number, side: number) => Mesh | Mesh[]) => Array.from({ length: leaves }, (_, index) => make((index - (leaves - 1) / 2) * wide, leaves > 1 && !index ? 1 : -1)).flat();
    return [
      part(`metal-${frame}`, pair(move(box(0.08, 2.35, 0.16, 0.01), whole / 2 + 0.04, 0, 0)), move(box(whole + 0.16, 0.08, 0.16, 0.01), 0, 2.27, 0)),
      part(leaf, each((x) => move(box(wide - 0.02, 2.24, 0.05, 0.01), x, 0.02, 0))),
      ...(panes.length ? [part("glass-mist", each((x) => panes.map(([px, y, w, h]) => move(box(w, h, 0.06, 0), x + px, y, 0))))] : []),
      part("metal-slate", each((x, side) => tube([[x + side * (wide / 2 - 0.12), 0.85, 0.03], [x + side * (wide / 2 - 0.12), 0.85, 0.09], [x + side * (wide / 2 - 0.12), 1.3, 0.09], [x + side * (wide / 2 - 0.12), 1.3, 0.03]], 0.014, { sides: 6, round: 0.02 }))),
    ];
  },
});

const partition = (paint: Part["paint"], frame?: Colour): Picture => ({
  drawn: () => [
    part(paint, box(2.2, 2, 0.12, 0.015)),
    part(`metal-${frame ?? "slate"}`, move(box(2.22, 0.07, 0.14, 0.01), 0, 0, 0), ...(frame ? [pair(move(box(0.07, 2.05, 0.14, 0.01), 1.1, 0, 0)), move(box(2.22, 0.07, 0.14, 0.01), 0, 2, 0), move(box(0.05, 2, 0.13, 0), 0, 0, 0)] : [])),
  ],
});

const rug = (colour: Colour, line: Colour): Picture => ({
  drawn: () => [
    part(`fabric-${colour}`, box(2.4, 0.03, 1.6, 0.014)),
    part(`fabric-${line}`, [0.66, -0.66].map((z) => move(box(2.16, 0.004, 0.05, 0), 0, 0.03, z)), [1.06, -1.06].map((x) => move(box(0.05, 0.004, 1.36, 0), x, 0.03, 0)), repeat(5, (index) => move(turn(box(0.2, 0.004, 0.2, 0), "y", 45), (index - 2) * 0.4, 0.03, 0))),
    part(`fabric-linen`, repeat(24, (index) => pair(move(box(0.07, 0.01, 0.02, 0), 1.23, 0.005, -0.76 + index * 0.066)))),
  ],
});

const barbell = (): Part[] => [
  part("metal-pewter", move(roll(0.016, 2.2, 8), 0, 0.24, 0)),
  part("metal-slate", pair(join(move(roll(0.24, 0.055, 24), 0.84, 0.24, 0), move(roll(0.18, 0.05, 22), 0.91, 0.24, 0)))),
  part("plastic-clay", pair(move(roll(0.1, 0.058, 18), 0.84, 0.24, 0))),
];
const meetingSet = (): Part[] => {
  const foot = tube([[1.7, 0, -0.62], [1.7, 0.7, -0.4], [1.7, 0.7, 0.4], [1.7, 0, 0.62]], 0.035, { round: 0.1 });
  return [part("wood-honey", move(box(4.6, 0.045, 1.8, 0.022, 2), 0, 0.715, 0)), part("metal-slate", pair(foot))];
};
const fence = (): Part[] => [
  part("wood-paper", repeat(11, (index) => move(box(0.11, 0.86, 0.03, 0.01), (index - 5) * 0.2, 0.04, 0)), [0.25, 0.66].map((y) => move(box(2.3, 0.08, 0.04, 0.008), 0, y, -0.03)), pair(move(box(0.1, 1, 0.1, 0.012), 1.15, 0, -0.03))),
];
const streetLight = (): Part[] => [
  part("metal-slate", lathe([[0, 0], [0.11, 0], [0.1, 0.12], [0.05, 0.2], [0.035, 3.3], [0, 3.3]], { sides: 12, round: 0.03 }), move(lathe([[0, 0], [0.2, 0], [0.05, 0.14], [0, 0.16]], { sides: 16 }), 0, 3.62, 0)),
  part("light-straw", move(lathe([[0, 0], [0.07, 0], [0.15, 0.32], [0, 0.32]], { sides: 16 }), 0, 3.3, 0)),
];
const television = (): Part[] => [
  part("plastic-ink", box(1.6, 0.92, 0.05, 0.012)),
  part("light-paper", dyed("petrol", move(box(1.54, 0.86, 0.01, 0), 0, 0.03, 0.022)), dyed("lagoon", move(box(1.54, 0.3, 0.01, 0), 0, 0.03, 0.024)), dyed("straw", move(disc(0.13, 0.01), 0.35, 0.5, 0.022))),
];
const window = (): Part[] => [
  part("wood-paper", [0, 2.16].map((y) => move(box(2.5, 0.1, 0.12, 0.01), 0, y, 0)), [-1.2, 0, 1.2].map((x) => move(box(0.09, 2.2, 0.1, 0.01), x, 0, 0)), move(box(2.6, 0.05, 0.3, 0.012), 0, -0.04, 0.08)),
  part("glass-mist", move(box(2.35, 2.1, 0.03, 0), 0, 0.06, 0)),
];
const waterCooler = (): Part[] => [
  part("plastic-paper", box(0.38, 1, 0.38, 0.03, 2), move(box(0.26, 0.02, 0.12, 0.005), 0, 0.62, 0.2)),
  part("glass-lagoon", move(lathe([[0, 0], [0.06, 0], [0.14, 0.1], [0.15, 0.38], [0.1, 0.44], [0, 0.44]], { sides: 20, round: 0.02 }), 0, 1, 0)),
  part("plastic-slate", move(box(0.24, 0.2, 0.02, 0.004), 0, 0.66, 0.185)),
  part("plastic-clay", move(box(0.04, 0.05, 0.06, 0.008), -0.06, 0.76, 0.21)),
  part("plastic-lagoon", move(box(0.04, 0.05, 0.06, 0.008), 0.06, 0.76, 0.21)),
];
const mat = (): Part[] => [
  part("fabric-lagoon", box(1.9, 0.02, 0.75, 0.01)),
  part("fabric-mist", pair(move(box(0.03, 0.003, 0.75, 0), 0.82, 0.02, 0))),
];

const chairsAround: { file: string; at: Vec; turned?: number }[] = [-1.5, 0, 1.5].flatMap((x) => [1.2, -1.2].map((z) => ({ file: "furniture/meeting-chair-office", at: [x, 0, z] as Vec, turned: z > 0 ? 0 : 180 })));
const set = (desk: string, chair: string, ...more: { file: string; at: Vec }[]): Picture => ({ models: [{ file: desk }, { file: chair, at: [0, 0, 0.88] }, ...more] });

const finishes: Record<string, Picture> = {
  white: partition("wall-paper"),
  "warm-gray": partition("wall-linen"),
  graphite: partition("wall-slate"),
  sage: partition("wall-sage"),
  eucalyptus: partition("wall-moss"),
  "mist-blue": partition("wall-mist"),
  "slate-blue": partition("wall-lagoon"),
  clay: partition("wall-clay"),
  burgundy: partition("wall-walnut"),
  "solid-wood": partition("wood-honey"),
  "glass-wood-frame": partition("glass-mist", "honey"),
};

/** One picture for each piece that can be chosen. */
export const catalogue: Record<string, Picture> = {
  "arcade-cabinet": reference("arcade-cabinet"),
  barbell: { drawn: barbell },
  "basketball-hoop": reference("basketball-hoop"),
  basketball: reference("basketball"),
  "beverage-rack": reference("beverage-rack"),
  "billiards-table": furniture("billiards-table"),
  "black-aluminum-glass-swing-door": door({ leaf: "metal-ink", frame: "ink", panes: [[0, 0.14, 0.84, 1.98]] }),
  "chicken-restaurant": exterior("chicken-restaurant"),
  "coat-rack": reference("coat-rack"),
  "coffee-counter": furniture("coffee-counter"),
  "coffee-kiosk": { ...exterior("coffee-kiosk"), format: "webp" },
  "coffee-table-oval": furniture("coffee-table-oval"),
  "convenience-store": exterior("convenience-store"),
  "detective-bookshelf": furniture("detective-bookshelf"),
  "detective-lockers": furniture("detective-lockers"),
  "dining-table-bench-set": reference("dining-table-bench-set"),
  "dining-table-chair-set": furniture("dining-table-chair-set"),
  "double-meeting-glass-door": door({ leaf: "metal-pewter", frame: "pewter", leaves: 2, panes: [[0, 0.14, 0.8, 1.98]] }),
  "dumbbell-rack": reference("dumbbell-rack"),
  "exercise-mat": { drawn: mat },
  "exterior-nature-birch": exterior("nature-birch"),
  "exterior-nature-maple": exterior("nature-maple"),
  "floor-lamp": furniture("floor-lamp"),
  "frameless-glass-swing-door": door({ leaf: "glass-mist", frame: "pewter" }),
  "frosted-privacy-glass-door": door({ leaf: "wood-paper", frame: "slate", panes: [[0, 0.2, 0.72, 0.6], [0, 0.9, 0.72, 0.6], [0, 1.6, 0.72, 0.5]] }),
  "gaming-workstation": set("furniture/reference/gaming-workstation", "furniture/gaming-workstation-chair"),
  "garden-lounge-terrace": exterior("garden-lounge-terrace"),
  "guitar-amp-set": reference("guitar-amp-set"),
  ...Object.fromEntries(["blue-barber", "coastal-supply", "concrete-fast-food", "hutong-gate", "lantern-inn", "reform-grocery", "weaver-house"].map((name) => [`heritage-${name}`, one(`buildings/heritage-${name}`)])),
  "high-stool": reference("high-stool"),
  "kitchen-fridge": furniture("kitchen-fridge"),
  "kitchen-sink-counter": reference("kitchen-sink-counter"),
  "media-console": reference("media-console"),
  "meeting-set": { models: chairsAround, drawn: meetingSet },
  mirror: furniture("bathroom-mirror", { from: facing }),
  "multi-gym-machine": reference("multi-gym-machine"),
  ...Object.fromEntries(["birch", "bush-flowers", "flower-clump", "grass", "grass-short", "maple", "rock"].map((name) => [`nature-${name}`, exterior(`nature-${name}`)])),
  "neighbourhood-fence": { drawn: fence },
  "office-phone-console": reference("office-phone-console"),
  ...Object.fromEntries(Object.entries(finishes).map(([name, picture]) => [`partition-wall-${name}`, picture])),
  "plant-broadleaf": furniture("plant-broadleaf"),
  "plant-succulent": furniture("plant-succulent"),
  "printer-copier": reference("printer-copier"),
  radiator: reference("radiator"),
  "red-balloon": reference("red-balloon"),
  "room-divider": reference("room-divider"),
  "rug-blue": rug("lagoon", "mist"),
  "rug-green": rug("moss", "sage"),
  "rug-neutral": rug("linen", "stone"),
  "rug-warm": rug("rose", "clay"),
  "school-basketball-campus": exterior("school-basketball-campus"),
  "server-rack": reference("server-rack"),
  "shiba-inu": one("animals/shiba-inu"),
  "single-sliding-glass-door": door({ leaf: "glass-mist", frame: "slate", panes: [[0, 1, 0.98, 0.14]] }),
  sink: furniture("bathroom-sink"),
  "sofa-three-seat": furniture("sofa-three-seat"),
  "street-light": { drawn: streetLight },
  "strength-bench": reference("strength-bench"),
  "table-tennis": reference("table-tennis"),
  toilet: furniture("bathroom-toilet"),
  "toilet-paper": furniture("bathroom-toilet-paper"),
  "townhouse-balcony": exterior("townhouse-balcony"),
  "townhouse-gable": exterior("townhouse-gable"),
  "trash-bin": reference("trash-bin"),
  treadmill: furniture("treadmill"),
  "wall-cabinet": furniture("kitchen-wall-cabinet"),
  "wall-certificate": reference("wall-certificate", { from: facing }),
  "wall-chart": reference("wall-chart", { from: facing }),
  "wall-television": { drawn: television, from: facing },
  "wall-terminal": reference("wall-terminal", { from: facing }),
  "wall-window": { drawn: window, from: facing },
  "water-cooler": { drawn: waterCooler },
  "wood-fire-acoustic-door": door({ leaf: "wood-honey", frame: "honey" }),
  "workstation-cardboard-set": set("furniture/workstation-cardboard-desk", "furniture/workstation-cardboard-chair"),
  "workstation-set": set("furniture/workstation-desk", "furniture/workstation-chair"),
  "workstation-straight-set": set("furniture/workstation-straight-desk", "furniture/workstation-straight-chair", { file: "furniture/workstation-straight-waste-bin", at: [-1.42, 0, 0.68] }),
};
