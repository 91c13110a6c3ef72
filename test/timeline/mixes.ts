import { playMix } from "./mix.ts";

/* Plays all mixes, or the one whose seed is given, step by step. */
const MIXES = 20_000;
const print = (line: string) => process.stdout.write(`${line}\n`);
const [seed] = process.argv.slice(2);

if (seed !== undefined) {
  const wrong = playMix(Number(seed), (step, messages) => {
    const rows = messages.flatMap(({ turnId, activities = [] }) =>
      activities.map((row) => `${turnId}/${row.itemId}${row.visible === false ? " hidden" : ""} @${row.lastFanoutSeq}`),
    );
    print(`${step.padEnd(24)} ${rows.slice(-6).join(", ")}`);
  });
  print(wrong ?? "Nothing went wrong.");
} else {
  let failed = 0;
  for (let next = 0; next < MIXES; next++) {
    const wrong = playMix(next);
    if (wrong !== undefined && ++failed <= 5) print(`seed ${next}, ${wrong}\n  alone: npm run mixes -- ${next}\n`);
  }
  print(`${MIXES - failed} of ${MIXES} mixes are right`);
  process.exitCode = failed > 0 ? 1 : 0;
}
