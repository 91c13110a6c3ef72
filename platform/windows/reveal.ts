import { scriptOf } from "../common/elsewhere.ts";

/** What shows a file in Explorer, as a command. Native code has a process of its own. */
export const revealing = (path: string): [program: string, given: string[]] => [
  process.execPath,
  [scriptOf(import.meta.dirname, "reveal"), path],
];
