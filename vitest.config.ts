import { defineConfig } from "vitest/config";

const leftOut = ["**/node_modules/**", "out/**", "bench/**"];
// Nothing here waits for a time, only for facts. On a busy computer they can take long.
const patient = { testTimeout: 120_000, hookTimeout: 120_000, expect: { poll: { timeout: 20_000 } } };

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...patient,
          name: "unit",
          environment: "node",
          isolate: false,
          include: ["**/*.test.ts"],
          exclude: [...leftOut, "test/**"],
        },
      },
      {
        test: {
          ...patient,
          name: "component",
          environment: "happy-dom",
          isolate: false,
          include: ["**/*.test.tsx"],
          exclude: [...leftOut, "test/**"],
          setupFiles: "test/support/component-tests.ts",
        },
      },
      {
        test: {
          ...patient,
          name: "e2e",
          environment: "node",
          isolate: false,
          include: ["test/**/*.test.ts"],
          exclude: leftOut,
          globalSetup: "test/support/global-setup.ts",
        },
      },
    ],
  },
});
