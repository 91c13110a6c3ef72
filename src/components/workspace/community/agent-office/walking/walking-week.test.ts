import { init } from "@recast-navigation/core";
import { expect, test } from "vitest";
import { findWaysAtOnce, live } from "../dev/fast-motion.ts";

test.each([
  { agents: 100, days: 0.02, isRough: false },
  { agents: 12, days: 0.5, isRough: true },
])(
  "$agents agents walk through nothing, jump nowhere, wait for nothing and share no seat",
  async (life) => {
    await init();
    const { faults, lost } = live({ ...life, seed: 5, findWays: findWaysAtOnce });
    expect([faults, lost]).toEqual([[], 0]);
  },
  60_000,
);
