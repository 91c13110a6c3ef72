import { quickestPieces } from "../replies/stream.ts";
import type { Row } from "../row.ts";

export default {
  name: "Such a reply: the slowest of a hundred pieces",
  unit: "ms",
  goal: { value: 16 },
  rounds: 3,
  isWarm: true,
  async prepare(scope) {
    const stream = await quickestPieces(scope);
    return {
      ours: async () => {
        const times = (await stream()).toSorted((one, other) => one - other);
        return times[Math.ceil(times.length * 0.99) - 1] ?? Number.NaN;
      },
    };
  },
} satisfies Row;
