import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { findBrowser } from "#platform/find-browser.ts";
import { findHeadlessShell } from "./browser.ts";
import { root } from "./build.ts";
import { filesLike } from "./files-like.ts";
import { statesOfWhatIsRead } from "./reads.ts";
import { openSharedMemory, sharedMemory } from "./shared-memory.ts";

/** A file for each state in which a test file has passed. */
const memory = sharedMemory("checks");

/** What runs every test file, whatever it imports. */
const ALWAYS = ["vitest.config.ts", ...filesLike("test/support/{*-setup,component-tests,*-page}.ts", root)];
const RUNNERS = ["vitest", "happy-dom", "playwright-core", "vite", "@testing-library/react"];

function settings(): string {
  const programs = [findBrowser(), findHeadlessShell()].map((file) => {
    const { size, mtimeMs } = (file && statSync(file, { throwIfNoEntry: false })) || {};
    return `${file} ${size} ${mtimeMs}`;
  });
  const named = Object.keys(process.env).filter((name) => /^(MORVANE_|TZ$|LANG$|LC_)/.test(name));
  const values = named.toSorted().map((name) => `${name}=${process.env[name]}`);
  return [process.version, process.platform, process.arch, ...programs, ...values].join("\n");
}

export type Waiting = {
  /** The test files that haven't passed with all that they read as it is now. */
  files: string[];
  /** How many tests the others have. */
  passed: number;
  /** To be called with the number of tests of each file that has passed just now. */
  remember: (tests: ReadonlyMap<string, number>) => void;
};

export function waitingOf(files: readonly string[], everything: boolean): Waiting {
  const statesNow = () => statesOfWhatIsRead(files, ALWAYS, RUNNERS, settings());
  const states = statesNow();
  const counts = states.map((state) => {
    try {
      return everything ? undefined : Number(readFileSync(join(memory, state), "utf8"));
    } catch {
      return undefined;
    }
  });
  return {
    files: files.filter((_, at) => counts[at] === undefined),
    passed: counts.reduce<number>((sum, count) => sum + (count ?? 0), 0),
    remember: (tests) => {
      try {
        openSharedMemory(memory);
        // Somebody may have worked on while they ran.
        for (const [at, state] of statesNow().entries()) {
          const count = tests.get(files[at] ?? "");
          if (count !== undefined && state === states[at]) writeFileSync(join(memory, state), String(count));
        }
      } catch {
        // A full disk or a home that can't be written costs another run, nothing else.
      }
    },
  };
}
