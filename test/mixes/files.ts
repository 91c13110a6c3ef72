import { pageMix } from "../support/page-mix.ts";

/**
 * Files are uploaded, copied, moved, renamed, deleted and brought back, while requests never arrive or their answers get
 * lost. At the end of each step every content lies where it belongs, once.
 */
export const mix = pageMix({
  times: 25,
  script: "src/stores/device-files/trouble.test.tsx",
  variable: "FILES_MIX",
});
