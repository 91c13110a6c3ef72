import { parseArgs } from "node:util";
import { init } from "@recast-navigation/core";
import { findWaysAtOnce, live } from "#src/components/workspace/community/agent-office/dev/fast-motion.ts";

/*
 * A week in a full office, looked at every second: who stands in furniture, jumps, waits for nothing or sits on somebody
 * else? `npm run soak -- office --days 1` is over in two minutes.
 */
const { agents, days, seed, rough } = parseArgs({
  allowPositionals: true,
  options: {
    agents: { type: "string", default: "100" },
    days: { type: "string", default: "7" },
    seed: { type: "string", default: "1" },
    /** Lost reports, blocked ways, moved furniture, agents that come and go. */
    rough: { type: "boolean", default: false },
  },
}).values;

await init();
const begun = performance.now();
const { faults, done, lost } = live({
  agents: Number(agents),
  days: Number(days),
  seed: Number(seed),
  isRough: rough,
  findWays: findWaysAtOnce,
});
const count = [...done.values()].reduce((sum, actions) => sum + actions.length, 0);
console.info(`${count} things done in ${((performance.now() - begun) / 1000).toFixed(0)} s; ${lost} ways not found`);
for (const fault of faults) console.error(fault);
process.exitCode = faults.length ? 1 : 0;
