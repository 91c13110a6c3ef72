import {
  DINING_TABLE_CHAIR_SETTING_PLAN,
  REFERENCE_DINING_BENCH_SETTING_PLAN,
  type DiningSettingPlan,
} from "../../../modules/dining.ts";
import type { Triple } from "../../../domain/geometry.ts";
import type { Solid } from "./solids.ts";

// What makes a table tell at a glance what it is for. It goes where its table goes.

const colours = {
  carton: "#C9503F",
  fries: "#EFC25A",
  label: "#F6F3EA",
  bun: "#D49A55",
  patty: "#744D3B",
  cheese: "#F0AC36",
  lettuce: "#8AAC5E",
  tomato: "#C9503F",
  cola: "#A63A32",
  metal: "#B7C0C2",
  porcelain: "#F6F3EA",
  bowlRim: "#418696",
  rice: "#FFFFFF",
  chopsticks: "#7C5741",
  greens: "#6F9A55",
  servingBowl: "#14586C",
  braised: "#8A4F34",
  dumpling: "#F3E6CC",
} as const;
type Colour = keyof typeof colours;
const { cos, PI, sin } = Math;

const box = (at: Triple, size: Triple, colour: Colour, more: Partial<Solid> = {}): Solid => ({
  at,
  size,
  colour: colours[colour],
  ...more,
});
/** It stands on its foot, which may be narrower than its top. */
const cone = (at: Triple, [top, foot, high]: Triple, colour: Colour): Solid =>
  box(at, [foot, high, foot], colour, { round: "y", taper: top / foot });
const ball = (at: Triple, across: number, [x, y, z]: Triple, colour: Colour, turn = 0): Solid =>
  box(at, [across * x, across * y, across * z], colour, { round: "ball", turn });

const fries: readonly (readonly [x: number, y: number, z: number, lean: number])[] = [
  [-0.09, 1.05, -0.025, -0.12],
  [-0.055, 1.07, 0.018, 0.08],
  [-0.02, 1.055, -0.01, -0.04],
  [0.018, 1.075, 0.025, 0.11],
  [0.055, 1.06, -0.02, -0.08],
  [0.09, 1.045, 0.014, 0.14],
];
/** Fries, a burger and a can, side by side. */
const snacks: readonly Solid[] = [
  ...[
    box([0, 0.78, 0], [0.28, 0.4, 0.14], "carton"),
    box([0, 0.98, 0], [0.3, 0.035, 0.15], "fries"),
    box([0, 0.78, 0.076], [0.15, 0.15, 0.008], "label", { round: "z" }),
    ...fries.map(([x, y, z, lean]) => box([x, y, z], [0.028, 0.24, 0.028], "fries", { lean: [0, lean] })),
  ].map((part): Solid => {
    const [lean, turn] = [-0.04, -0.08];
    const [x, y, z] = part.at;
    const [aside, up] = [x * cos(lean) - y * sin(lean), x * sin(lean) + y * cos(lean)];
    return {
      ...part,
      at: [-0.52 + aside * cos(turn) + z * sin(turn), up, z * cos(turn) - aside * sin(turn)],
      lean: [0, lean + (part.lean?.[1] ?? 0)],
      turn,
    };
  }),
  ...(
    [
      [0.36, 0.32, 0.08, 0.61, "bun"],
      [0.34, 0.34, 0.07, 0.68, "patty"],
      [0.37, 0.37, 0.022, 0.725, "cheese"],
      [0.355, 0.355, 0.022, 0.747, "lettuce"],
      [0.33, 0.33, 0.018, 0.766, "tomato"],
      [0.34, 0.38, 0.1, 0.825, "bun"],
    ] as const
  ).map(([top, foot, high, y, colour]) => cone([0, y, 0.02], [top, foot, high], colour)),
  ...(
    [
      [0.2, 0.38, 0.76, "cola"],
      [0.204, 0.055, 0.77, "label"],
      [0.18, 0.02, 0.96, "metal"],
    ] as const
  ).map(([across, high, y, colour]) => cone([0.53, y, -0.02], [across, across, high], colour)),
  box([0.53, 0.973, -0.02], [0.055, 0.008, 0.025], "metal"),
];

const [BOWL_HIGH, RICE_ACROSS, STICKS_APART, STICK_LONG] = [0.07, 0.145, 0.018, 0.23];
type Dish = (x: number, y: number, z: number) => Solid[];
const dishes: Record<DiningSettingPlan["sharedDishes"][number]["kind"], Dish> = {
  greens: (x, y, z) => [
    cone([x, y + 0.011, z], [0.3, 0.22, 0.022], "porcelain"),
    ...(
      [
        [0.19, 0, 0.048, 0, 0],
        [0.15, 1.9, 0.056, 0.05, 0.03],
        [0.15, 3.8, 0.06, -0.05, 0.02],
        [0.13, 5.1, 0.068, 0.005, -0.045],
      ] as const
    ).map(([across, turn, up, aside, ahead]) =>
      ball([x + aside, y + up, z + ahead], across, [1, 0.38, 0.72], "greens", turn),
    ),
  ],
  braised: (x, y, z) => [
    cone([x, y + 0.0425, z], [0.27, 0.17, 0.085], "servingBowl"),
    cone([x, y + 0.082, z], [0.22, 0.22, 0.014], "braised"),
    ...[0.3, 1.2, 2.4, 3.1, 4.4].map((turn, index) =>
      box([x + cos(index * 1.257) * 0.055, y + 0.1, z + sin(index * 1.257) * 0.055], [0.05, 0.045, 0.05], "braised", {
        lean: [0.1, 0.06],
        turn,
      }),
    ),
  ],
  dumplings: (x, y, z) => [
    cone([x, y + 0.01, z], [0.27, 0.2, 0.02], "porcelain"),
    ...Array.from({ length: 6 }, (_, index) => {
      const angle = (index * PI) / 3 + 0.3;
      return ball([x + cos(angle) * 0.08, y + 0.032, z + sin(angle) * 0.08], 0.08, [1, 0.55, 0.72], "dumpling", -angle);
    }),
  ],
};
const dining = ({ tableSurfaceY: y, placeSettings, sharedDishes }: DiningSettingPlan): Solid[] => [
  ...placeSettings.flatMap(({ bowl, chopsticks }) => {
    const [aside, ahead] = [cos(chopsticks.rotationY), sin(chopsticks.rotationY)];
    return [
      cone([bowl.x, y + BOWL_HIGH / 2, bowl.z], [0.17, 0.11, BOWL_HIGH], "porcelain"),
      cone([bowl.x, y + BOWL_HIGH, bowl.z], [0.174, 0.174, 0.01], "bowlRim"),
      ball([bowl.x, y + BOWL_HIGH - 0.005, bowl.z], RICE_ACROSS, [1, 0.32, 1], "rice"),
      ...[-1, 1].map((side) => {
        const by = (side * STICKS_APART) / 2;
        return box(
          [chopsticks.x + aside * by, y + 0.004, chopsticks.z - ahead * by],
          [0.007, 0.007, STICK_LONG],
          "chopsticks",
          { turn: chopsticks.rotationY },
        );
      }),
    ];
  }),
  ...sharedDishes.flatMap(({ kind, position: { x, z } }) => dishes[kind](x, y, z)),
];

/** What lies on the tables among the models, by their names. */
export const tableDressings: Readonly<Record<string, readonly Solid[]>> = {
  "coffee-table-oval": snacks.map((part) => ({ ...part, isLoose: true })),
  "dining-table-chair-set": dining(DINING_TABLE_CHAIR_SETTING_PLAN),
  "dining-table-bench-set": dining(REFERENCE_DINING_BENCH_SETTING_PLAN),
};
