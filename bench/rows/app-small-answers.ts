import { openWays } from "../app-frames.ts";
import { type Row, timeOf } from "../row.ts";

export default {
  name: "2,000 small answers of an app",
  unit: "ms",
  reference: "http-proxy-3",
  goal: { ratio: 0.5 },
  rounds: 7,
  async prepare(scope) {
    const { ours, reference } = await openWays(scope);
    const all = (way: typeof ours) => () => timeOf(() => Promise.all(Array.from({ length: 2000 }, () => way(400))));
    return { ours: all(ours), reference: all(reference) };
  },
} satisfies Row;
