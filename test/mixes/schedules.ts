import { pageMix } from "../support/page-mix.ts";

/**
 * Tasks are proposed, agreed to, declined, run and changed by forms of two windows at once, while answers get lost. At each
 * point the device has what was agreed to last, and as many runs are left.
 */
export const mix = pageMix({
  times: 100,
  script: "src/stores/chat/cron/agreements.test.tsx",
  variable: "SCHEDULES_MIX",
});
