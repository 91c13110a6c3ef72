import { openWays } from "../app-frames.ts";
import { type Row, timeOf } from "../row.ts";

export default {
  name: "600 MB that an app sends",
  unit: "ms",
  reference: "http-proxy-3",
  goal: { ratio: 1.25 },
  rounds: 5,
  async prepare(scope) {
    const { ours, reference } = await openWays(scope);
    return { ours: () => timeOf(() => ours(600_000_000)), reference: () => timeOf(() => reference(600_000_000)) };
  },
} satisfies Row;
