import { defineConfig } from "vitest/config";

const leftOut = ["**/node_modules/**", "out/**", "bench/**"];
const isolated = "**/*.isolated.test.{ts,tsx}";

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          environment: "node",
          isolate: false,
          include: ["**/*.test.ts"],
          exclude: [...leftOut, isolated, "test/**"],
        },
      },
      {
        test: {
          name: "component",
          environment: "happy-dom",
          isolate: false,
          include: ["**/*.test.tsx"],
          exclude: [...leftOut, isolated, "test/**"],
        },
      },
      { test: { name: "isolated", environment: "happy-dom", include: [isolated], exclude: leftOut } },
      {
        test: {
          name: "e2e",
          environment: "node",
          isolate: false,
          include: ["test/**/*.test.ts"],
          exclude: leftOut,
          globalSetup: "test/support/global-setup.ts",
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
});
