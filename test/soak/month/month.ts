import { tmpdir } from "node:os";
import { join } from "node:path";
import { parseArgs } from "node:util";
import { randomFrom } from "../../support/random.ts";
import { check, checkNone, isAllRight, say } from "../report.ts";
import { missingForOthers } from "./computer.ts";
import { errands, type Trace } from "./errands.ts";
import { Life } from "./life.ts";
import { nights, troubles } from "./troubles.ts";

type Errand = keyof typeof errands;

const ERRANDS_A_DAY = 2;
const MOST_GROWTH = 1.3;
const LONGEST_LOG = 1_000_000;
/** Nobody does these twice a month. */
const RARE: readonly Errand[] = [
  "messenger",
  "upgrade",
  "stolenLaptop",
  "guest",
  "snapshot",
  "agent",
  "agent",
  "agent",
  "credits",
  "credits",
];
const EVERY_WEEK: readonly Errand[] = [
  "talk",
  "record",
  "paper",
  "album",
  "app",
  "task",
  ...(missingForOthers ? [] : (["journal"] as const)),
];

/** Everything comes, in an order of its own for each seed. */
function planMonth(days: number, seed: number): Errand[][] {
  const random = randomFrom(seed);
  const shuffled = <T>(all: readonly T[]): T[] =>
    all
      .map((one) => [random(1_000_000), one] as const)
      .toSorted(([a], [b]) => a - b)
      .map(([, one]) => one);
  const all: Errand[] = [];
  const rare = shuffled(RARE);
  while (all.length < days * ERRANDS_A_DAY)
    all.push(...shuffled([...EVERY_WEEK, ...rare.splice(0, Math.ceil(RARE.length / 4))]));
  return Array.from({ length: days }, (_, day) => all.slice(day * ERRANDS_A_DAY, (day + 1) * ERRANDS_A_DAY));
}

/** What should be there and isn't, or is there more than once. */
const missing = (life: Life, traces: readonly Trace[]): string[] => {
  const held = life.held();
  return traces.flatMap(({ what, times, count }) => {
    const [expected, found] = [typeof times === "number" ? times : times(life.day), count(held)];
    return found === expected ? [] : [`${what}: ${found} times instead of ${expected}`];
  });
};

/**
 * A family lives in the application for a month: days go by as fast as they can be played, with lost lines, power cuts,
 * restarts and a guest. Tells what was lost or doubled.
 */
async function playMonth(days: number, seed: number): Promise<void> {
  if (missingForOthers) say(`The journal is left out: ${missingForOthers} is missing here.`);
  const life = await Life.begin();
  const random = randomFrom(seed + 1);
  const oneOf = <T extends object>(all: T): [string, T[keyof T]] => {
    const entries = Object.entries(all) as [string, T[keyof T]][];
    return entries[random(entries.length)] as [string, T[keyof T]];
  };
  const traces: Trace[] = [];
  let firstEvening = 0;
  try {
    for (const today of planMonth(days, seed)) {
      for (const name of today) {
        const [trouble, begin] = oneOf(troubles);
        const at = random(life.computers.length);
        life.computer = life.computers[at] ?? life.computer;
        say(`day ${life.day + 1}, computer ${at + 1}: ${name}, ${trouble}`);
        const ending = Promise.resolve(begin(life));
        try {
          traces.push(...(await errands[name](life)));
        } catch (error) {
          const picture = join(tmpdir(), `month-${seed}-${life.day}.png`);
          await life.page.screenshot({ path: picture }).catch(() => {});
          throw new Error(`${name} on day ${life.day + 1} failed with ${trouble}; see ${picture}`, { cause: error });
        }
        await (
          await ending
        )();
      }
      firstEvening ||= await life.memory();
      const [night, pass] = oneOf(nights);
      say(`         ${night}`);
      await pass(life);
      await life.sleep();
      await life.until(() => missing(life, traces).length === 0, "").catch(() => {});
      const gone = missing(life, traces);
      if (gone.length) checkNone(gone, `everything there on the morning of day ${life.day + 1}`);
    }
    checkNone(missing(life, traces), `all ${traces.length} things of ${days} days are there once`);
    const unknown = life.home.world.journal.unknown.map(({ method, path }) => `${method} ${path}`);
    checkNone(unknown, "nothing asked that the home doesn't know");
    const now = await life.memory();
    const change = `${firstEvening.toFixed(1)} → ${now.toFixed(1)} MB`;
    check(now <= MOST_GROWTH * firstEvening, `memory, from the first evening to the last: ${change}`);
    const logs = life.computers.map(({ application }) => application?.log().length ?? 0);
    check(Math.max(...logs) < LONGEST_LOG, "the applications' logs stay short");
  } finally {
    await life.end();
  }
}

const given = parseArgs({
  allowPositionals: true,
  options: { days: { type: "string", default: "28" }, seed: { type: "string", default: "1" } },
}).values;
await playMonth(Number(given.days), Number(given.seed));
process.exit(isAllRight() ? 0 : 1);
