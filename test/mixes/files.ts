import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Mix } from "./run.ts";

type Told = { testResults: { assertionResults: { title: string; failureMessages: string[] }[] }[] };

const TIMES = 25;
const SCRIPT = "src/stores/device-files/trouble.test.tsx";
const root = fileURLToPath(new URL("../..", import.meta.url));

/** What each seed of the run has come to. They are played together, by the code of the pages itself. */
let played: Map<number, string | undefined> | undefined;

function run(seeds: number[], print?: (line: string) => void): Map<number, string | undefined> {
  const folder = mkdtempSync(join(tmpdir(), "mix-"));
  const told = join(folder, "told.json");
  const how = ["run", "--project", "view", "--silent", "--reporter", "json", "--outputFile", told, SCRIPT];
  const env = { ...process.env, FILES_MIX: seeds.join() };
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

/**
 * Files are uploaded, copied, moved, renamed, deleted and brought back, while requests never arrive or their answers get
 * lost. At the end of each step every content lies where it belongs, once.
 */
export const mix: Mix = {
  times: TIMES,
  play: (seed, print) => {
    if (print) return run([seed], print).get(seed);
    played ??= run(Array.from({ length: TIMES }, (_, at) => at));
    return played.get(seed);
  },
};
