import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Mix } from "../mixes/run.ts";

type Told = { testResults: { assertionResults: { title: string; failureMessages: string[] }[] }[] };
type PageMix = {
  times: number;
  /** A test that plays the seeds of a variable, each under a title that ends with its seed. */
  script: string;
  variable: string;
};

const root = fileURLToPath(new URL("../..", import.meta.url));

function run({ script, variable }: PageMix, seeds: number[], print?: (line: string) => void) {
  const folder = mkdtempSync(join(tmpdir(), "mix-"));
  const told = join(folder, "told.json");
  const list = join(folder, "list.txt");
  writeFileSync(list, script);
  const how = ["run", "--project", "view", "--silent", "--reporter", "json", "--outputFile", told];
  const env = { ...process.env, [variable]: seeds.join(), MORVANE_TEST_FILES: list };
  spawnSync(process.execPath, ["node_modules/vitest/vitest.mjs", ...how], { cwd: root, env, stdio: "ignore" });
  const { testResults } = JSON.parse(readFileSync(told, "utf8")) as Told;
  rmSync(folder, { recursive: true });
  const results = testResults.flatMap(({ assertionResults }) => assertionResults);
  return new Map(
    seeds.map((seed) => {
      const result = results.find(({ title }) => title.endsWith(` ${seed}`));
      const wrong = result ? result.failureMessages[0]?.slice(0, 2000) : "it didn't run";
      if (wrong) print?.(wrong);
      return [seed, wrong?.split("\n")[0]];
    }),
  );
}

/** A mix that is played by the code of the pages itself, all seeds of a run together. */
export function pageMix(of: PageMix): Mix {
  let played: Map<number, string | undefined> | undefined;
  return {
    times: of.times,
    play: (seed, print) => {
      if (print) return run(of, [seed], print).get(seed);
      played ??= run(
        of,
        Array.from({ length: of.times }, (_, at) => at),
      );
      return played.get(seed);
    },
  };
}
