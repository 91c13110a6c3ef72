/**
 * So long a test of the pages waits for what it looks for. Where a whole list of files runs, the computer is busy; whoever
 * runs a few wants to hear soon that a word is wrong.
 */
export const PATIENCE_MS = process.env["MORVANE_TEST_FILES"] === undefined ? 10_000 : 120_000;
