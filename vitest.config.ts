import { readFileSync } from "node:fs";
import { extname, join } from "node:path";
import { defineConfig } from "vitest/config";
import { PATIENCE_MS } from "./test/support/patience.ts";

// Tests draw with React's development form, whatever this computer is set to.
process.env["NODE_ENV"] = "test";
// Tests start hundreds of threads and programs, each of which would read all of its code anew.
process.env["NODE_COMPILE_CACHE"] ??= join(import.meta.dirname, "out/compiled");

/** `npm test` writes the names of its test files there: no command of Windows is long enough for them. */
const list = process.env["MORVANE_TEST_FILES"];
const wanted = list === undefined ? undefined : readFileSync(list, "utf8").split("\n");
const filesOf = (pattern: string) => wanted?.filter((file) => file.endsWith(extname(pattern))) ?? [pattern];

const leftOut = ["**/node_modules/**", "out/**", "bench/**"];
// Nothing here waits for a time, only for facts. On a slow computer with much else to do they can take very long.
const patient = { testTimeout: 600_000, hookTimeout: 600_000 };
const waits = (timeout: number) => ({ expect: { poll: { timeout } } });
// A process lives for half a minute and runs most code a few times: compiling it for long use and collecting a small heap
// again and again take a twelfth of the processor time and give nothing back.
const execArgv = [
  "--no-opt",
  "--initial-heap-size=1024",
  "--min-semi-space-size=64",
  "--max-semi-space-size=64",
  "--v8-pool-size=1",
];

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...patient,
          ...waits(PATIENCE_MS),
          execArgv,
          name: "unit",
          environment: "node",
          isolate: false,
          setupFiles: "test/support/every-test.ts",
          include: filesOf("**/*.test.ts"),
          exclude: [...leftOut, "test/**"],
        },
      },
      {
        test: {
          ...patient,
          ...waits(PATIENCE_MS),
          execArgv,
          // Projects run in the order of their names. The longest file is in "unit": begun last, it would run on alone.
          name: "view",
          environment: "happy-dom",
          isolate: false,
          include: filesOf("**/*.test.tsx"),
          exclude: [...leftOut, "test/**"],
          setupFiles: ["test/support/every-test.ts", "test/support/component-tests.ts"],
        },
      },
      {
        test: {
          ...patient,
          ...waits(120_000),
          name: "e2e",
          environment: "node",
          isolate: false,
          include: filesOf("test/**/*.test.ts"),
          exclude: leftOut,
          globalSetup: "test/support/global-setup.ts",
        },
      },
    ],
  },
});
