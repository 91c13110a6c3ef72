import { pageMix } from "../support/page-mix.ts";

/**
 * Plans and credits are bought in both regions, while answers get lost or come much later, prices rise, and windows and the
 * application go. Each wish is paid once and delivered once.
 */
export const mix = pageMix({
  times: 200,
  script: "src/stores/payments/trouble.test.tsx",
  variable: "PURCHASES_MIX",
});
