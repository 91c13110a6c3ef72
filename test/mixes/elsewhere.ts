import { pageMix } from "../support/page-mix.ts";

/**
 * Turns end in all ways while the user looks at another chat, up to minutes long, and another computer writes in the same
 * one. Whoever comes back reads what a new page would show, in the same order.
 */
export const mix = pageMix({
  times: 200,
  script: "src/stores/chat/elsewhere.test.tsx",
  variable: "ELSEWHERE_MIX",
});
