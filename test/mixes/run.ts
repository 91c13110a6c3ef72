import { globSync } from "node:fs";
import { basename } from "node:path";
import "../support/pages-in-node.ts";

/** Random trouble for one feature. The same seed plays the same again. */
export type Mix = {
  /** So many seeds are played. */
  times: number;
  /** Answers what went wrong. With `print` it tells each of its steps. */
  play: (seed: number, print?: (line: string) => void) => string | undefined | Promise<string | undefined>;
};

const USUAL = "timeline";
const say = (line: string) => process.stdout.write(`${line}\n`);

/** `npm run mixes -- NAME SEED`: another file of this folder, and one seed alone. Both may be left out. */
const options = process.argv.slice(2);
const name = options.find((option) => !/^\d+$/.test(option)) ?? USUAL;
const seed = options.find((option) => /^\d+$/.test(option));
const names = globSync("*.ts", { cwd: import.meta.dirname }).map((file) => basename(file, ".ts"));
const known = names.filter((file) => file !== "run").toSorted();

if (!known.includes(name)) {
  say(`There is no ${name}. These can be played: ${known.join(", ")}`);
  process.exitCode = 2;
} else {
  const { mix } = (await import(`./${name}.ts`)) as { mix: Mix };
  if (seed === undefined) await playAll(mix);
  else say((await mix.play(Number(seed), say)) ?? "Nothing went wrong.");
}

async function playAll({ times, play }: Mix): Promise<void> {
  let failed = 0;
  for (let next = 0; next < times; next++) {
    const wrong = await play(next);
    if (wrong === undefined || ++failed > 5) continue;
    say(`seed ${next}, ${wrong}\n  alone: npm run mixes -- ${name === USUAL ? "" : `${name} `}${next}\n`);
  }
  say(`${times - failed} of ${times} mixes are right`);
  process.exitCode = failed > 0 ? 1 : 0;
}
