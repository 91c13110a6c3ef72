import { randomFrom } from "#shared/random.ts";
import { GridPlaces } from "#src/utils/photos/grid-places.ts";
import { reference, type Row, timeOf } from "../row.ts";

const PICTURES = 100_000;
const [WIDTH, TILE] = [870, 110];

/** As many as that, over the days of twelve years. */
function days() {
  const random = randomFrom(1);
  const runs = Array.from({ length: 4000 }, (_, at) => ({ day: 20260000 - at, count: 1 + random(48) }));
  const total = runs.reduce((sum, { count }) => sum + count, 0);
  return [...runs, { day: 0, count: Math.max(PICTURES - total, 1) }];
}

export default {
  name: `${PICTURES.toLocaleString("en")} pictures get their places`,
  unit: "ms",
  reference: "justified-layout-wasm",
  goal: { ratio: 1 },
  rounds: 30,
  async prepare() {
    const runs = days();
    const theirs = await reference<(count: number, width: number, height: number) => number>("justified-layout.mjs");
    return {
      ours: () => timeOf(() => new GridPlaces(runs, WIDTH, TILE).boxOf(PICTURES - 1)),
      reference: () => timeOf(() => theirs(PICTURES, WIDTH, TILE)),
    };
  },
} satisfies Row;
