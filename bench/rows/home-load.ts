import { startHome } from "#sim/home.ts";
import { type Row, timeOf } from "../row.ts";

const sessions = Array.from({ length: 200 }, (_, at) => ({ agent: "main", title: `Talk ${at}`, filler: 100 }));
const scenario = { name: "many", agents: [{ id: "main", name: "Tolv" }], sessions, turns: [] };

export default {
  name: "Starting a simulated home with 200 conversations of 100 turns",
  unit: "ms",
  goal: { value: 1000 },
  rounds: 3,
  prepare: () => ({
    async ours() {
      let home: Awaited<ReturnType<typeof startHome>> | undefined;
      const took = await timeOf(async () => (home = await startHome({ scenario })));
      await home?.close();
      return took;
    },
  }),
} satisfies Row;
